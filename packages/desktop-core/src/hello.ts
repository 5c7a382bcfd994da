export function hello(r: {
  endpoint: string;
  installId: string;
  app: string;
  version: string;
  platform: string;
  osRelease: string;
}): Promise<{ sent: boolean; reason?: string }> {
  throw new Error('hello: not built yet');
}

export function newInstallId(): string {
  throw new Error('newInstallId: not built yet');
}

export function isInstallId(value: unknown): boolean {
  throw new Error('isInstallId: not built yet');
}
