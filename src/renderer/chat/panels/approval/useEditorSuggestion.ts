import { useEffect, useEffectEvent, useId } from 'react';
import { isRecord } from '#shared/isRecord.ts';
import type { DocumentEdit } from './documentEdit.ts';

/** Shows a pending edit in its document too, when that is open, and takes the answer that is given there. */
export function useEditorSuggestion(
  edit: DocumentEdit | undefined,
  onAnswer: (accepted: boolean) => void,
): void {
  const approvalId = useId();
  const answer = useEffectEvent(onAnswer);
  useEffect(() => {
    if (!edit?.artifactId) return undefined;
    const onAction = (event: Event) => {
      const detail: unknown = event instanceof CustomEvent ? event.detail : undefined;
      if (isRecord(detail) && detail.approvalId === approvalId) answer(detail.action === 'accept');
    };
    window.addEventListener('copilot-edit-action', onAction);
    window.dispatchEvent(new CustomEvent('copilot-edit-propose', { detail: { approvalId, ...edit } }));
    return () => {
      window.removeEventListener('copilot-edit-action', onAction);
      window.dispatchEvent(new CustomEvent('copilot-edit-clear'));
    };
  }, [edit, approvalId]);
}
