import { useEffect, useEffectEvent, useId, useState } from 'react';
import { isRecord } from '#shared/isRecord.ts';
import type { DocumentEdit } from './useDocumentEdit.ts';

/**
 * Puts a pending edit into its document, when that is open, and takes the answer that is given there. Answers what
 * leads to it there; undefined while the document does not show it.
 */
export function useEditorSuggestion(
  edit: DocumentEdit | undefined,
  onAnswer: (accepted: boolean) => void,
): (() => void) | undefined {
  const approvalId = useId();
  const [isShown, setShown] = useState(false);
  const answer = useEffectEvent(onAnswer);
  const propose = () => {
    const detail = { approvalId, ...edit, onShown: setShown };
    window.dispatchEvent(new CustomEvent('copilot-edit-propose', { detail }));
  };
  const proposeAtOnce = useEffectEvent(propose);
  const isComplete = Boolean(edit?.changes);
  useEffect(() => {
    if (!isComplete) return undefined;
    const onAction = (event: Event) => {
      const detail: unknown = event instanceof CustomEvent ? event.detail : undefined;
      if (isRecord(detail) && detail.approvalId === approvalId) answer(detail.action === 'accept');
    };
    window.addEventListener('copilot-edit-action', onAction);
    proposeAtOnce();
    return () => {
      window.removeEventListener('copilot-edit-action', onAction);
      window.dispatchEvent(new CustomEvent('copilot-edit-clear'));
    };
  }, [isComplete, approvalId]);
  return isShown ? propose : undefined;
}
