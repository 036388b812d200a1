export interface PresignedPut {
  uploadId: string;
  presignedUrl: string;
  /** The file to send. Never as bytes: sending those holds the page up, by a second for 100 MB. */
  data: Blob;
  contentType: string;
}

export interface OssOperations {
  /** Resolves whatever the status; rejects only when the transfer itself fails. Progress begins when it has its turn. */
  putPresignedObject(
    request: PresignedPut,
    onProgress?: (progress: { loaded: number; total: number }) => void,
  ): Promise<{ status: number; bodyText?: string }>;
  cancelPresignedObject(uploadId: string): Promise<{ success: boolean }>;
}
