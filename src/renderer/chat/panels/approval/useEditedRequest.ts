import { useState } from 'react';
import { isRecord } from '#shared/isRecord.ts';
import type { ArgPath } from '#shared/approval/index.ts';
import { usePanelDraft } from '../usePanelDraft.ts';

type Args = Record<string, unknown>;

const NOTHING: Args = {};

/** A request with what the owner has changed in it before approving. */
export function useEditedRequest(props: Record<string, unknown>) {
  const requested = isRecord(props.args) ? props.args : NOTHING;
  const [{ args, isEditing }, setDraft] = usePanelDraft(props, () => ({ args: requested, isEditing: false }));
  const [invalid, setInvalid] = useState<ReadonlySet<string>>(new Set());
  const [error, setError] = useState<string>();
  /** What was typed and not taken over is gone from the screen as well. */
  const forgetMistakes = () => {
    setInvalid(new Set());
    setError(undefined);
  };

  return {
    args,
    isChanged: JSON.stringify(args) !== JSON.stringify(requested),
    isEditing,
    /** Why the last change was not taken over. */
    error,
    /** Nothing on the screen differs from what would be sent. */
    isSendable: invalid.size === 0 && error === undefined,
    change(update: (current: Args) => Args): void {
      try {
        setDraft({ args: update(args), isEditing });
        setError(undefined);
      } catch (failure) {
        setError(failure instanceof Error ? failure.message : String(failure));
      }
    },
    setValidity(path: ArgPath, valid: boolean): void {
      const others = [...invalid].filter((known) => known !== JSON.stringify(path));
      setInvalid(new Set(valid ? others : [...others, JSON.stringify(path)]));
    },
    toggleEditing(): void {
      setDraft({ args, isEditing: !isEditing });
      forgetMistakes();
    },
    undo(): void {
      setDraft({ args: requested, isEditing });
      forgetMistakes();
    },
  };
}

export type EditedRequest = ReturnType<typeof useEditedRequest>;
