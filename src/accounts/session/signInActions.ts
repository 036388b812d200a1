import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { useNewUserOrganizationOnboardingStore } from "../onboardingStore.ts";
import { log, speakUsersLanguage, startSession } from "./session.ts";
import { signedOutMark } from "./signedOutMark.ts";
import { whenSignedOut } from "./signOut.ts";
import { type AuthStore, SIGNED_OUT, type SignInActions } from "./state.ts";

export function signInActions(store: AuthStore): SignInActions {
  i18n.on("languageChanged", () => retellFailure(store));
  const signIn = async (answer: Promise<LoginResult>, remember = true) =>
    applyLoginResult(store, await answer, remember);

  return {
    login: (request) =>
      attempt(store, texts.loginFailed, () =>
        signIn(apiService.call(AUTH.LOGIN, { body: request }), request.remember_me),
      ),
    loginWithVerificationCode: (request) =>
      attempt(store, texts.loginFailed, () =>
        signIn(apiService.call(AUTH.LOGIN_WITH_CODE, { body: request }), request.remember_me),
      ),
    register: (request) =>
      attempt(store, texts.registerFailed, async () => {
        await signIn(apiService.call(AUTH.REGISTER, { body: request }));
        useNewUserOrganizationOnboardingStore.getState().awaitUser(store.getState().user?.id);
      }),
    sendVerificationCode: (request) =>
      attempt(
        store,
        texts.sendCodeFailed,
        async () => (await apiService.call(AUTH.SEND_CODE, { body: request })) ?? {},
      ),
    forgotPassword: (request) =>
      attempt(
        store,
        texts.sendCodeFailed,
        async () => (await apiService.call(AUTH.FORGOT_PASSWORD, { body: request })) ?? {},
      ),
    resetPassword: (request) =>
      attempt(store, texts.resetFailed, async () => {
        const { access_token } = await apiService.call(AUTH.RESET_PASSWORD, { body: request });
        // the user signs in with the new password: nobody will use the session that came with it
        apiService.logout(access_token).catch((error) => log.warn("unused session not ended:", error));
      }),
    setError: (error) => store.setState({ error }),
  };
}

async function applyLoginResult(store: AuthStore, result: LoginResult, remember: boolean): Promise<void> {
  const { access_token: accessToken, refresh_token: refreshToken, user } = result;
  await whenSignedOut();
  const saved = await norvane()?.auth?.save?.(accessToken, refreshToken, { ...user }, { remember });
  if (saved?.success === false) throw new Error(saved.error || texts.saveFailed());
  if (saved?.redirected) return leaveToTestWindow(store);
  signedOutMark.remove();

  apiService.setAuthToken(accessToken);
  await speakUsersLanguage();
  startSession(store, { accessToken, refreshToken, user });
  if (result.is_new_account) useNewUserOrganizationOnboardingStore.getState().awaitUser(user.id);
  log.info("Auth phase → authenticated:", user.id);
}

/** Leaves the sign-in, as the host has opened this account in a window of its own. */
function leaveToTestWindow(store: AuthStore): void {
  apiService.setAuthToken(null);
  store.setState({ ...SIGNED_OUT, error: null, isLoading: false });
  toast({
    title: i18n.t("auth:testWindow.title", "已切换到该账号的测试窗口"),
    description: i18n.t("auth:testWindow.description", "原账号的资料和执行器绑定已保留。"),
  });
}

async function attempt<Result>(
  store: AuthStore,
  whatFailed: () => string,
  work: () => Promise<Result>,
): Promise<Result> {
  store.setState({ isLoading: true, error: null });
  try {
    return await work();
  } catch (error) {
    tellFailure(store, () => failureText(error, whatFailed()));
    throw error;
  } finally {
    store.setState({ isLoading: false });
  }
}

let told: { text: string; tell: () => string } | undefined;

function tellFailure(store: AuthStore, tell: () => string): void {
  told = { text: tell(), tell };
  store.setState({ error: told.text });
}

/** A failure that still shows follows the language. */
function retellFailure(store: AuthStore): void {
  if (told && store.getState().error === told.text) tellFailure(store, told.tell);
}

const texts = {
  loginFailed: () => i18n.t("auth:errors.loginFailed", "登录失败，请重试"),
  registerFailed: () => i18n.t("common:errors.registerFailed", "注册失败"),
  sendCodeFailed: () => i18n.t("auth:registerForm.errors.sendCodeFailed", "发送验证码失败"),
  resetFailed: () => i18n.t("auth:forgotForm.errors.resetFailed", "重置密码失败"),
  saveFailed: () => i18n.t("auth:errors.saveLoginFailed", "保存登录状态失败"),
};
