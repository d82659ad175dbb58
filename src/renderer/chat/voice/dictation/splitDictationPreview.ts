import type { DictationWrite } from './DictationWriter.ts';

/** The text before the dictated words that may still change, and those; null when the text has moved on. */
export function splitDictationPreview(
  value: string,
  preview: DictationWrite | null,
): { committed: string; pending: string } | null {
  if (!preview || preview.text !== value || preview.pendingStart >= value.length) return null;
  return { committed: value.slice(0, preview.pendingStart), pending: value.slice(preview.pendingStart) };
}
