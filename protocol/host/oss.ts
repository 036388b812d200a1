export interface PresignedPut {
  uploadId: string;
  presignedUrl: string;
  data: ArrayBuffer;
  contentType: string;
}

export interface OssOperations {
  /** Resolves whatever the status; rejects only when the transfer itself fails. */
  putPresignedObject(
    request: PresignedPut,
    onProgress?: (progress: { loaded: number; total: number }) => void,
  ): Promise<{ status: number; bodyText?: string }>;
  cancelPresignedObject(uploadId: string): Promise<{ success: boolean }>;
}
