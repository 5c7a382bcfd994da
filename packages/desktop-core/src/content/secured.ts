export interface AttachmentInfo {
  index: number;
  filename: string;
  contentType: string;
  size: number;
  cid: string | null;
  inline: boolean;
}

export interface SecuredNote {
  kind: 'none' | 'signed' | 'encrypted';
  scheme?: string;
  note: string;
}

export function inspectSecured(m: { contentType: string; attachments: AttachmentInfo[]; text: string }): SecuredNote {
  throw new Error('inspectSecured: not built yet');
}

export function isCryptoPart(a: AttachmentInfo): boolean {
  throw new Error('isCryptoPart: not built yet');
}
