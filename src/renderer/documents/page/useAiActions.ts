/*
 * Runs AI rewrites of one stored document and tells the page which one is under way. Each rewrite
 * first waits for saveIfDirty and stops if that answers false. A prompted action fetches new text
 * and writes it back with a time check, while the coherence pass only reports what its call
 * returns. A prompt can also go to a duplicate: it waits in localStorage until the copy's page
 * opens with transform=1 in its address, and is then run there.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { countOf } from '#shared/countOf.ts';
import { parseDocumentJson } from '#shared/documents/index.ts';
import type { AiAssistAction } from '#shared/schemas/aiAssist.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { getArtifactSession } from '../session/sessions.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import { toastSaveFailure, useRefreshArtifact } from './useDocumentSaving.ts';

/**
 * The id is that of the copy, so the page that opens the copy finds its own prompt and no other.
 */
const transformKey = (id: string) => `transform:${id}`;

export type AiActions = ReturnType<typeof useAiActions>;

/** Rewrites of the whole document. They read what is stored, so the owner's draft is saved first. */
export function useAiActions(
  { id, workspaceId, lifecycle }: ArtifactRow,
  saveIfDirty: () => Promise<boolean>,
) {
  const { artifacts } = api.useUtils().client;
  const refresh = useRefreshArtifact(id);
  const navigate = useNavigate();
  const [search, setSearch] = useSearchParams();
  const [running, setRunning] = useState<AiAssistAction | 'coherence' | null>(null);

  const run = async (action: AiAssistAction, customPrompt?: string) => {
    if (running) return;
    setRunning(action);
    try {
      // Returning from here still passes through finally, so the document is refreshed and running
      // goes back to null.
      if (!(await saveIfDirty())) return;
      const before = getArtifactSession(id);
      const { result, baseContentTime } = await artifacts.aiAssist.mutate({
        artifactId: id,
        action,
        customPrompt,
      });
      // Thrown before the update, so an empty answer cannot overwrite the document. The catch
      // below shows this message.
      if (result === '')
        throw new Error('The model answered with nothing, so the document is unchanged. Try again.');
      const isSummary = action === 'summarize';
      // A summary is added to the existing blocks, any other result replaces the whole content.
      await artifacts.update.mutate({
        id,
        content: isSummary ? await withSummary(before?.cleanContent ?? '', result) : result,
        // The time of the text that the new content was made from.
        contentModifiedAtExpected: (isSummary && before?.cleanContentModifiedAt) || baseContentTime,
      });
    } catch (error) {
      toastSaveFailure(error);
    } finally {
      await refresh();
      setRunning(null);
    }
  };

  const smooth = async () => {
    if (running) return;
    setRunning('coherence');
    try {
      if (!(await saveIfDirty())) return;
      const { editCount, changed } = await artifacts.coherencePass.mutate({ id, workspaceId });
      toast.success(changed ? `Smoothed with ${countOf(editCount, 'edit')}` : 'Nothing was changed');
    } catch (error) {
      toastError(error);
    } finally {
      await refresh();
      setRunning(null);
    }
  };

  const transform = async (prompt: string, { onCopy }: { onCopy: boolean }) => {
    if (prompt.trim() === '') return;
    if (!onCopy) return run('custom', prompt);
    const leadOn = fromHere();
    try {
      if (!(await saveIfDirty())) return;
      const copy = await artifacts.duplicate.mutate({ id });
      // Stored before the owner can follow the link, because the copy's page reads it as soon as
      // it opens.
      localStorage.setItem(transformKey(copy.id), JSON.stringify({ prompt }));
      leadOn('The copy is there. It is rewritten when you open it.', () => {
        void navigate(`/artifacts/${encodeURIComponent(copy.id)}?transform=1`);
      });
    } catch (error) {
      toastError(error);
    }
  };

  const transformCopy = useEffectEvent(() => {
    const stored = localStorage.getItem(transformKey(id));
    // Removed before the run starts, so that opening the address again does not rewrite the copy
    // twice.
    localStorage.removeItem(transformKey(id));
    // Takes only the flag out: ?transform=1&x=2 becomes ?x=2. Replacing the history entry keeps
    // the Back button from returning to the flag.
    setSearch((params) => [...params].filter(([name]) => name !== 'transform'), { replace: true });
    if (stored) void run('custom', (JSON.parse(stored) as { prompt: string }).prompt);
  });
  const isCopyToTransform = search.get('transform') === '1';
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the address starts a call to the main process
    if (isCopyToTransform) transformCopy();
  }, [isCopyToTransform]);

  // In any other lifecycle smooth is undefined, which callers must allow for.
  const isDrafted = lifecycle === 'review' || lifecycle === 'final';
  return { running, run, smooth: isDrafted ? smooth : undefined, transform };
}

async function withSummary(content: string, summary: string): Promise<string> {
  const { markdownToBlocks } = await import('../editor/loadBlocks.ts');
  const document = parseDocumentJson(content);
  // The summary goes to the end, under a divider and a heading. The document's other fields are
  // carried over by the spread below.
  const blocks = [...document.blocks, ...markdownToBlocks(`---\n\n## Summary\n\n${summary}`)];
  return JSON.stringify({ ...document, blocks });
}
