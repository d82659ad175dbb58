/*
 * Connects the block editor to a stored artifact: claims around it, AI proposals inside it, and
 * image uploads through the server. Proposals reach the artifact through a context object, with
 * which they can save pending edits and lock the editor. The lock is added to the page's own
 * `isEditable`, so either can stop the typing.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { ClaimContainer } from '../claims/ClaimContainer.tsx';
import { DocumentEditor } from '../editor/DocumentEditor.tsx';
import { ProposalHostContext } from '../proposals/ghostActions.ts';
import { Proposals } from '../proposals/Proposals.tsx';
import { dataUrlOf } from './dataUrlOf.ts';
import type { EditorProps } from './editors.ts';
import { useJustCreated } from './useIsJustCreated.ts';

/**
 * One element for all renders: React sees the same reference and need not draw the proposals again
 * whenever the text changes.
 */
const PROPOSALS = <Proposals />;

/** The rich-text editor on a stored document. */
export function TextEditor({ artifact, ...editing }: EditorProps) {
  // The async form returns the result to the editor. A failure shows a toast and still rejects, so
  // the editor learns of it too.
  const { mutateAsync: attach } = api.artifacts.attachImage.useMutation({ onError: toastError });
  const uploadFile = async (file: File) =>
    attach({ artifactId: artifact.id, dataUrl: await dataUrlOf(file) });
  const { isJustCreated, cursor } = useJustCreated();
  const [isLocked, setIsLocked] = useState(false);
  const saveIfDirty = useRef(editing.saveIfDirty);
  // Without a dependency list this runs after every render, so the ref holds the latest callback.
  useEffect(() => void (saveIfDirty.current = editing.saveIfDirty));
  // Stays the same object until the artifact changes. Putting `saveIfDirty` in directly would
  // renew it with each new callback and redraw all that reads the context.
  const host = useMemo(
    () => ({ artifactId: artifact.id, setIsLocked, saveIfDirty: () => saveIfDirty.current() }),
    [artifact.id],
  );
  return (
    <ClaimContainer
      type="artifact"
      id={artifact.id}
      content={editing.content}
      isEditable={editing.isEditable}
    >
      <ProposalHostContext value={host}>
        <DocumentEditor
          {...editing}
          isEditable={editing.isEditable && !isLocked}
          slashMenu={false}
          autoFocus={isJustCreated === true}
          cursor={cursor}
          uploadFile={uploadFile}
          syncNameFromFirstHeading
          aiEnabled
        >
          {PROPOSALS}
        </DocumentEditor>
      </ProposalHostContext>
    </ClaimContainer>
  );
}
