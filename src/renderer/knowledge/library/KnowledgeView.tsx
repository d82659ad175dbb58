/*
 * Picks what the Knowledge page shows: a registered view inside the tabs, or else the browser with
 * a list beside the text. In the browser, the address holds the place and the open document, while
 * the search is local state. Documents and skills are merged into one kind of item, cut to the
 * first rows and listed, and the chosen item goes to whichever editor the slot provides. Choosing,
 * deleting and focusing all work by changing the address.
 */
import { Eye, Globe, Share2, Trash2, Zap, ZapOff } from 'lucide-react';
import { createElement, Suspense, useState, type ReactNode } from 'react';
import { useHasOrganization } from '#renderer/sharing/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { useDeleteItem, useKnowledgeShare } from './docActions.tsx';
import { useDocEditor } from './docEditorSlot.ts';
import { LibraryFrame, TabbedSheet, useFirstRows } from './LibraryFrame.tsx';
import {
  docScope,
  scopeLabel,
  factsOf,
  folderLabel,
  READS_LABEL,
  sortKnowledge,
  type LibraryItem,
  type ListedDoc,
  type ProgramNames,
} from './model.ts';
import { useDocsOfPlace, useLibraryPlace, useProgramNames } from './queries.ts';
import { KNOWLEDGE_VIEWS } from './views.ts';

/** The view that the address names; the documents, side by side with their text, for any other. */
export function KnowledgeView() {
  const workspaceId = useActiveProjectId();
  const { view } = useLibraryPlace();
  // Searching the entries matches the registry's own keys only, so an address with a name like
  // "toString" finds nothing. The empty array then leaves both parts undefined, which leads to the
  // browser.
  const [id, View] = Object.entries(KNOWLEDGE_VIEWS).find(([name]) => name === view) ?? [];
  if (!id || !View) return <Browse />;
  return (
    <TabbedSheet view={id}>
      <Suspense fallback={<LoadingRows />}>
        <View workspaceId={workspaceId} />
      </Suspense>
    </TabbedSheet>
  );
}

function Browse() {
  const workspaceId = useActiveProjectId();
  const { selection, docId, go } = useLibraryPlace();
  const [search, setSearch] = useState('');
  const { listed, docs } = useDocsOfPlace(search);
  // Not narrowed by folder or search, unlike `docs`. The open document is looked up here, so it
  // stays open while the owner searches for something else.
  const { data: everyDoc = [] } = api.knowledgeDocs.list.useQuery({ workspaceId });
  const { data: skills = [] } = api.skills.list.useQuery({ workspaceId });
  const programNames = useProgramNames();
  const editor = useDocEditor();
  // Clears the address only if the deleted item is the open one. Deleting another row leaves the
  // reader where they are.
  const deleting = useDeleteItem((id) => id === docId && go({ doc: null }, true));

  // Skills have no folder.
  const skillsHere = (selection.kind === 'all' ? skills : []).filter(({ name }) =>
    name.toLowerCase().includes(search.trim().toLowerCase()),
  );
  // Documents come before skills, so in a long list the skills appear only after "Show more" has
  // gone through the documents.
  const items = itemsOf(sortKnowledge(docs, 'updated'), skillsHere);
  const [rows, more] = useFirstRows(items);
  // Undefined while nothing is chosen or the id is not among the loaded items. On a narrow screen
  // that decides between list and text, because the fallback to the first item below does not
  // count as a choice.
  const chosen = itemsOf(everyDoc, skills).find((item) => factsOf(item).id === docId);
  // The pane is never empty while the list is not.
  const shown = chosen ?? items[0];
  const shownId = shown && factsOf(shown).id;
  const { share, dialog: shareDialog } = useKnowledgeShare('skill');
  const hasOrganization = useHasOrganization();

  // Used for the rows and for the editor alike. Documents can be shared only where there is an
  // organization, skills also without one, provided that sharing is offered at all.
  const actionsOf = (item: LibraryItem) => (
    <>
      {share && (hasOrganization || item.kind === 'skill') && (
        <IconButton icon={Share2} label="Share…" onClick={() => share(item)} />
      )}
      <IconButton icon={Trash2} label="Delete" onClick={() => deleting.askToDelete(item)} />
    </>
  );

  return (
    <LibraryFrame search={search} onSearch={setSearch} listed={listed} count={items.length}>
      <div className="flex min-h-0 flex-1">
        <div
          className={cn(
            'w-full shrink-0 overflow-y-auto border-line @2xl:w-[32%] @2xl:max-w-78 @2xl:border-r',
            // Too narrow for both: the folder's row leads back to the list.
            chosen && '@max-2xl:hidden',
          )}
        >
          <ul aria-label="Documents">
            {rows.map((item) => {
              const { id } = factsOf(item);
              return (
                <ItemRow
                  key={id}
                  item={item}
                  isChosen={id === shownId}
                  showsFolder={selection.kind !== 'manual'}
                  programNames={programNames}
                  onChoose={() => go({ doc: id }, docId !== null)}
                  actions={actionsOf(item)}
                />
              );
            })}
          </ul>
          {more}
        </div>
        {shown && (
          <div
            className={cn('contents', !chosen && '@max-2xl:hidden')}
            // What the owner turns to stays, also when another document becomes the newest.
            onFocusCapture={() => !chosen && go({ doc: shownId }, true)}
          >
            {createElement(editor, { item: shown, actions: actionsOf(shown) })}
          </div>
        )}
      </div>
      {deleting.dialog}
      {shareDialog}
    </LibraryFrame>
  );
}

const itemsOf = (
  docs: ListedDoc[],
  skills: Extract<LibraryItem, { kind: 'skill' }>['skill'][],
): LibraryItem[] => [
  ...docs.map((doc) => ({ kind: 'doc', doc }) as const),
  ...skills.map((skill) => ({ kind: 'skill', skill }) as const),
];

/**
 * The keys must match the values of `reads`, since the row takes its icon and colour from here
 * without a fallback.
 */
const activationBadge = {
  paused: { Icon: ZapOff, colour: 'text-ink-3' },
  always: { Icon: Zap, colour: 'text-ink' },
  relevant: { Icon: Eye, colour: 'text-ink-3' },
};

/**
 * Gives no badge for a document whose scope is neither a program nor everything.
 */
function scopeBadge(doc: ListedDoc, programNames: ProgramNames): string | undefined {
  const scope = docScope(doc);
  // A program without a known name shows its id. The second fallback uses `||` because an empty id
  // would otherwise leave an empty badge.
  if (scope.kind === 'program') return programNames.get(scope.programId) ?? (scope.programId || 'Room');
  return scope.kind === 'all' ? scopeLabel(doc, programNames) : undefined;
}

interface ItemRowProps {
  item: LibraryItem;
  isChosen: boolean;
  showsFolder: boolean;
  programNames: ProgramNames;
  onChoose: () => void;
  actions: ReactNode;
}

function ItemRow({ item, isChosen, showsFolder, programNames, onChoose, actions }: ItemRowProps) {
  const { name, time, reads, usageCount } = factsOf(item);
  const { Icon, colour } = activationBadge[reads];
  const doc = item.kind === 'doc' ? item.doc : undefined;
  // Parts that do not apply become false or undefined and are filtered out before the dots are
  // set. A skill used three times reads "Skill" and "Used 3×" after its time; one never used shows
  // no count.
  const notes = [
    doc ? showsFolder && folderLabel(doc.folder) : 'Skill',
    doc && scopeBadge(doc, programNames),
    usageCount > 0 && `Used ${usageCount}×`,
  ].filter(Boolean);
  // The main button spreads over the whole row through its `after` layer. The actions are
  // positioned and come later, so they lie above that layer and keep their own clicks.
  return (
    <li
      className={cn(
        'group relative flex h-14 items-center gap-1 border-b border-line pr-4',
        isChosen ? 'bg-selected' : 'hover:bg-hover',
      )}
    >
      <button
        type="button"
        aria-current={isChosen || undefined}
        onClick={onChoose}
        className="h-full min-w-0 flex-1 pl-4 text-left -outline-offset-2 after:absolute after:inset-0"
      >
        <span className={cn('flex items-center gap-1.5 font-medium', reads === 'paused' && 'text-ink-3')}>
          {doc?.sourceUrl && <Globe className="text-ink-3" />}
          <span className="truncate">{name}</span>
        </span>
        <span className="block truncate text-small text-ink-2">
          <RelativeTime iso={time} />
          {notes.map((note) => ` · ${note}`)}
        </span>
      </button>
      <span className="relative hidden group-hover:flex group-has-focus-visible:flex">{actions}</span>
      <span role="img" aria-label={READS_LABEL[reads]} className={colour}>
        <Icon />
      </span>
    </li>
  );
}
