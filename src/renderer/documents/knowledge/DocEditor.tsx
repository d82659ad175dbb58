/*
 * Draws one knowledge document or skill with its title, its save state and its text, and passes
 * edits on to be stored. Typed text goes from the editor into the store of unsaved texts, along
 * with the write function for this kind of item, and that store decides when to save. What is
 * drawn comes back through currentText, which picks between the typed text and the query's copy.
 * The title takes a path of its own: it is local state, sent when the field loses the focus.
 */
import { Check } from 'lucide-react';
import { Suspense, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useUpdateDoc, useUpdateSkill } from '#renderer/knowledge/library/docActions.tsx';
import type { DocEditorProps } from '#renderer/knowledge/library/docEditorSlot.ts';
import { ItemFields } from '#renderer/knowledge/library/KnowledgeDetails.tsx';
import { factsOf, type LibraryItem } from '#renderer/knowledge/library/model.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useShortcut } from '#renderer/shell/shortcuts.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { lazyPart } from '#renderer/ui/lazyPart.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { Loading } from '../page/Notice.tsx';
import {
  currentText,
  saveBeforeClosing,
  saveTypedText,
  setTypedText,
  useTypedTexts,
  type SaveState,
} from './unsavedTexts.ts';

const DocumentEditor = lazyPart(async () => (await import('../editor/DocumentEditor.tsx')).DocumentEditor);

/** Long enough for a document that was just added to open without a fetch. */
const FRESH_MS = 2000;

/** Edits a knowledge document or a skill in place, and saves as the owner types. */
export function DocEditor(props: DocEditorProps) {
  // The key gives each id a fresh editor, so a half-typed title cannot carry over to the next
  // item, and the cleanup of the old one saves its text.
  return <ItemEditor key={factsOf(props.item).id} {...props} />;
}

function ItemEditor({ item, hideMetadata = false, actions }: DocEditorProps) {
  const { id } = factsOf(item);
  const { query, upstream, write } = useStoredText(item);
  // Picks out this item's entry alone, so typing that belongs to another id does not draw this
  // editor again.
  const typed = useTypedTexts((texts) => texts[id]);
  const { text, status, isDirty } = currentText(typed, upstream ?? '');

  useSetPageContext('knowledge', item.kind === 'doc' ? 'context_file' : 'skill', id);
  useShortcut('s', () => void saveTypedText(id));
  // The same function is handed over each time, so the browser keeps one listener however many
  // editors were opened. The cleanup saves at once instead of waiting out the pause, and does
  // nothing when no text is unsaved.
  useEffect(() => {
    // Never taken back: a text can still be unsaved when its editor is gone.
    addEventListener('beforeunload', saveBeforeClosing);
    return () => void saveTypedText(id);
  }, [id]);

  // The editor waits for a stored text, because the first key needs one to be recorded as typed
  // over. That is asked before the error, so a refetch that fails while a text is there leaves the
  // editor in place.
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <div className="grid shrink-0 gap-2 border-b border-line px-6 py-4">
        <div className="flex items-center gap-1">
          <Title item={item} />
          <SaveStatus status={status} isDirty={isDirty} />
          {actions}
        </div>
        {!hideMetadata && <ItemFields item={item} />}
      </div>
      {upstream === undefined ? (
        query.isError ? (
          <ErrorState text={query.error.message} onRetry={() => void query.refetch()} />
        ) : (
          <Loading />
        )
      ) : (
        <Suspense fallback={<Loading />}>
          <DocumentEditor
            content={text}
            isEditable
            onChange={(next) => {
              // Two keys can arrive before the next drawing, and the second can undo the first.
              if (next !== currentText(useTypedTexts.getState()[id], upstream).text)
                setTypedText(id, next, upstream, write);
            }}
          />
        </Suspense>
      )}
    </div>
  );
}

/**
 * Both queries are set up on every drawing, since hooks need a fixed order, and "enabled" lets
 * only the one for this kind of item fetch. An undefined upstream means there is no stored text to
 * show yet.
 */
function useStoredText(item: LibraryItem) {
  const { id } = factsOf(item);
  const inWorkspace = { workspaceId: useActiveProjectId() };
  const { client, knowledgeDocs, skills } = api.useUtils();
  const isDoc = item.kind === 'doc';
  const doc = api.knowledgeDocs.getById.useQuery({ id }, { enabled: isDoc, staleTime: FRESH_MS });
  const listed = api.skills.list.useQuery(inWorkspace, { enabled: !isDoc });

  // A read that began before the write would bring the older text back, so it is cancelled and begun anew.
  const writeDoc = async (content: string, typedOver: string) => {
    // The merge flag is split off because it tells about this save and is no part of the cached
    // row. The cache is filled before the function answers: currentText compares storedAs with
    // upstream, and an older upstream would flash up once the text is no longer unsaved.
    const { isMerged, ...row } = await client.knowledgeDocs.update.mutate({ id, content, typedOver });
    await knowledgeDocs.getById.cancel({ id });
    knowledgeDocs.getById.setData({ id }, row);
    void knowledgeDocs.getById.invalidate({ id });
    void knowledgeDocs.list.invalidate();
    return { storedAs: row.content, isMerged };
  };
  // Skills are stored without regard to what was typed over, so no merge is reported and the save
  // counts as a plain one. The cached list keeps its order, with just this row exchanged.
  const writeSkill = async (instructions: string) => {
    const row = await client.skills.update.mutate({ id, instructions });
    await skills.list.cancel(inWorkspace);
    skills.list.setData(inWorkspace, (rows) => rows?.map((skill) => (skill.id === id ? row : skill)));
    void skills.list.invalidate();
    return { storedAs: row.instructions };
  };

  return isDoc
    ? { query: doc, upstream: doc.data?.content, write: writeDoc }
    : {
        query: listed,
        upstream: listed.data?.find((skill) => skill.id === id)?.instructions,
        write: writeSkill,
      };
}

function Title({ item }: { item: LibraryItem }) {
  const { id, name } = factsOf(item);
  // Null while nobody edits, and then the item's own name is shown. An empty string is an edit
  // too, so the field can be cleared while typing.
  const [edited, setEdited] = useState<string | null>(null);
  const isCancelled = useRef(false);
  const updateDoc = useUpdateDoc();
  const updateSkill = useUpdateSkill();

  // Runs on blur and on unmounting. With the name "Prices", " Rates " is sent as "Rates", while
  // "Prices " and a blank field send nothing and bring the name back. On success the field is
  // reset only if it still holds what was sent, so later typing survives.
  const save = () => {
    const title = isCancelled.current ? '' : edited?.trim();
    isCancelled.current = false;
    if (!title || title === name) return setEdited(null);
    // What was typed stays in the field when it cannot be stored.
    const then = { onSuccess: () => setEdited((now) => (now === edited ? null : now)) };
    if (item.kind === 'doc') updateDoc.mutate({ id, title }, then);
    else updateSkill.mutate({ id, name: title }, then);
  };
  // A field that is taken away while it has the focus is never left.
  const saveOnLeaving = useEffectEvent(save);
  // The empty list makes the cleanup run on unmounting alone, and the effect event lets it see the
  // latest typed title instead of the first one.
  useEffect(() => () => saveOnLeaving(), []);

  return (
    <input
      aria-label="Title"
      value={edited ?? name}
      onChange={(event) => setEdited(event.target.value)}
      onBlur={save}
      onKeyDown={(event) => {
        // While an input method is composing, Enter accepts its suggestion and must not end the
        // edit.
        if ((event.key !== 'Enter' && event.key !== 'Escape') || event.nativeEvent.isComposing) return;
        event.preventDefault();
        event.stopPropagation();
        // Set before the blur, which calls save right away. A ref is used since a state change
        // would not be visible to save until the next drawing.
        isCancelled.current = event.key === 'Escape';
        event.currentTarget.blur();
      }}
      className="-ml-1.5 h-8 w-0 flex-1 truncate rounded-2 px-1.5 text-head font-semibold hover:bg-hover"
    />
  );
}

/**
 * Shows nothing for a text that is idle and has no unsaved typing, such as one just opened. The
 * minimum width holds the place, so a short label does not shift the title.
 */
function SaveStatus({ status, isDirty }: { status: SaveState; isDirty: boolean }) {
  return (
    <span className="flex min-w-20 items-center justify-end gap-1.5 text-small text-ink-2">
      {status === 'saving' && (
        <>
          <Spinner className="size-3.5" /> Saving...
        </>
      )}
      {status === 'saved' && !isDirty && (
        <>
          <Check className="size-3.5" /> Saved
        </>
      )}
      {status === 'idle' && isDirty && (
        <>
          <span className="size-1.5 rounded-full bg-needs" /> Unsaved
        </>
      )}
    </span>
  );
}
