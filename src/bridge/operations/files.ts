import { type MessageRef, messageRef, number, record, type ShapesOf, text } from './shapes.ts';

interface Cancelled {
  saved: false;
  cancelled: true;
}

export type AttachmentSaved = { saved: true; path: string } | Cancelled | { saved: false; reason: string };

export type AttachmentsSaved =
  { saved: number; into: string } | { saved: 0; reason: string } | { saved: 0; cancelled: true };

/** Pictures and text come as data. A PDF opens in a window of its own. */
export type PreviewAnswer =
  | { kind: 'image'; size: number; dataUrl: string }
  | { kind: 'text'; size: number; text: string; truncated: boolean }
  | { kind: 'pdf'; size: number; opened?: true }
  | { kind: 'none'; size?: number; reason: string };

export interface MessageExport {
  written: string;
  bytes: number;
}

export interface FolderExport {
  written: string;
  exported: number;
  total: number;
  /** Their body was never fetched. */
  missing: number;
  corrupt: number;
  bytes: number;
}

export interface Imported {
  imported: number;
  /** Messages the server refused. */
  failed: number;
  total: number;
  folder?: string;
  /** The first refusal, in words. */
  reason?: string | null;
}

/** Pages never name a file: every place is one that the person chose in a dialog. */
export interface FileOperations {
  saveAttachment(accountId: number, message: MessageRef, index: number): AttachmentSaved;
  saveAllAttachments(accountId: number, message: MessageRef): AttachmentsSaved;
  previewAttachment(accountId: number, message: MessageRef, index: number): PreviewAnswer;
  exportMessage(
    accountId: number,
    message: MessageRef & { subject?: string },
  ): ({ saved: true } & MessageExport) | Cancelled;
  exportFolder(accountId: number, folder: string): ({ saved: true } & FolderExport) | Cancelled;
  importMail(accountId: number, folder: string): Imported | { imported: 0; cancelled: true };
}

export const fileOperations: ShapesOf<FileOperations> = {
  saveAttachment: [number, messageRef, number],
  saveAllAttachments: [number, messageRef],
  previewAttachment: [number, messageRef, number],
  exportMessage: [number, record({ folder: text, uidvalidity: number, uid: number, subject: text })],
  exportFolder: [number, text],
  importMail: [number, text],
};
