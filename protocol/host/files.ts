export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface SaveDialogRequest {
  defaultPath: string;
  defaultDirectory?: "downloads" | "documents" | "home";
  filters?: FileFilter[];
}

export interface OpenDialogRequest {
  properties: ("openFile" | "openDirectory" | "multiSelections")[];
  filters?: FileFilter[];
}

export interface ReplaceInFilesRequest {
  rootPath: string;
  edits: { file: string; expectedText: string; replacement: string }[];
}

export interface FileSystemOperations {
  ensureDefaultAgentDir(request: {
    organizationName: string;
    spaceName: string;
  }): Promise<{ success: boolean; path?: string; error?: string }>;
  writeBinaryFile(path: string, base64: string): Promise<{ success: boolean; error?: string }>;
  replaceInFiles(
    request: ReplaceInFilesRequest,
  ): Promise<{ success: boolean; changedFiles: string[]; error?: string }>;
}
