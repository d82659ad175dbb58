import { service } from './service.ts';

/** The attachments of documents, which the window shows through a URL scheme of its own. */
export interface DocumentFiles {
  /** Null for anything that is not the address of an attachment. */
  parseAttachmentUrl(url: string): { artifactId: string; key: string } | null;
  getAttachment(
    artifactId: string,
    key: string,
  ): { mimeType: string; bytes: Uint8Array; byteSize: number } | null;
}

export const documentFiles = service<DocumentFiles>('the document store');

export interface HtmlPreviews {
  /** The policy sent with every preview. */
  readonly contentSecurityPolicy: string;
  previewTokenFromUrl(url: string): string | null;
  /** Null when nothing is registered under the token, or no longer. */
  readPreview(token: string): string | null;
}

export const htmlPreviews = service<HtmlPreviews>('document previews');
