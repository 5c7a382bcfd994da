export interface UpdateManifest {
  version: string;
  platform: 'win32' | 'linux';
  url: string;
  size: number;
  sha256: string;
  signature: string;
}

export function checkForUpdate(a: {
  manifestUrl: string;
  publicKey: string;
  currentVersion: string;
  platform: string;
}): Promise<{ available: boolean; manifest: UpdateManifest | null }> {
  throw new Error('checkForUpdate: not built yet');
}

export function downloadUpdate(manifest: UpdateManifest): Promise<Buffer> {
  throw new Error('downloadUpdate: not built yet');
}

export function verifyPayload(bytes: Uint8Array, manifest: UpdateManifest): void {
  throw new Error('verifyPayload: not built yet');
}

export function verifyManifest(manifest: unknown, publicKey: string, currentVersion: string): UpdateManifest {
  throw new Error('verifyManifest: not built yet');
}

export class UpdateVerificationError extends Error {
  override readonly name = 'UpdateVerificationError';
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}
