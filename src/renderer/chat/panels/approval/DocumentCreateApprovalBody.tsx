/*
 * Shows a document about to be created as its name, an optional excerpt and a line on the
 * consequence. The excerpt is cut by documentPreview beforehand; the component renders the string
 * it is handed.
 */
import { isRecord, textOf } from '#shared/isRecord.ts';
import { Letter } from '#renderer/ui/Letter.tsx';

const MAX_CHARS = 600;
/** Their content is data, not text to read. */
const WITHOUT_PREVIEW = new Set(['slides', 'spreadsheet', 'html']);

/** How the document that a request creates begins. */
export function documentPreview(args: Record<string, unknown>, type: string): string | undefined {
  if (WITHOUT_PREVIEW.has(type)) return undefined;
  const text = isRecord(args.payload) ? textOf(args.payload.content) : undefined;
  // Text of exactly 600 characters passes whole; 601 are cut to 600, lose trailing whitespace and
  // gain the ellipsis.
  return text && text.length > MAX_CHARS ? `${text.slice(0, MAX_CHARS).trimEnd()}…` : text;
}

interface DocumentCreateApprovalBodyProps {
  name: string;
  preview: string | undefined;
  consequence: string;
}

export const DocumentCreateApprovalBody = ({
  name,
  preview,
  consequence,
}: DocumentCreateApprovalBodyProps) => (
  <div className="space-y-3">
    <p className="font-medium wrap-anywhere">{name}</p>
    {preview && <Letter className="max-h-60 text-body">{preview}</Letter>}
    <p className="text-small text-ink-2">{consequence}</p>
  </div>
);
