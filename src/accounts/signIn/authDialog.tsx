import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { AuthForms } from "./authForms.tsx";
import type { AuthMode } from "./authEntry.ts";

export interface AuthDialogProps {
  isOpen: boolean;
  onClose: () => void;
  initialMode?: AuthMode;
}

/** Signing in without leaving the screen that asks for it. */
export function AuthDialog({ isOpen, onClose, initialMode = "login" }: AuthDialogProps) {
  const { t } = useTranslation("auth");
  const [mode, setMode] = useState(initialMode);
  const close = () => {
    setMode("login");
    onClose();
  };
  const text = mode === "forgot-password" ? "forgot" : mode;
  return (
    <Dialog open={isOpen} onOpenChange={close}>
      <DialogContent className="max-w-[400px]">
        <DialogHeader>
          <DialogTitle>{t(`dialog.title.${text}`)}</DialogTitle>
          <DialogDescription>{t(`dialog.description.${text}`)}</DialogDescription>
        </DialogHeader>
        <DialogScrollBody>
          <AuthForms
            mode={mode}
            onModeChange={setMode}
            onRegisterSuccess={close}
            onResetSuccess={() => setMode("login")}
          />
        </DialogScrollBody>
      </DialogContent>
    </Dialog>
  );
}
