/*
 * Draws the knowledge documents of the current place as a table that can be searched, narrowed by
 * scope and sorted. The search text goes into the query hook; scope and order are applied here to
 * what comes back, and useFirstRows then gives the rows to draw and an element to put under them.
 * Row actions go to hooks shared by the whole list: opening changes the place, pausing is a
 * mutation, and deleting or sharing asks through a dialog drawn once beside the table.
 */
import { BookOpen, Ellipsis, Globe, Pause, Play, Share2, Trash2 } from 'lucide-react';
import { useRef, type ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { useKeptScroll, useKeptState } from '#renderer/ui/wayBack.ts';
import { useDeleteItem, useKnowledgeShare, useUpdateDoc } from './docActions.tsx';
import { LibraryFrame, useFirstRows } from './LibraryFrame.tsx';
import {
  inScope,
  READS_LABEL,
  READS_MODE_VALUE,
  readsMode,
  docScope,
  scopeLabel,
  sortKnowledge,
  subtitle,
  usedLabel,
} from './model.ts';
import { useDocsOfPlace, useLibraryPlace, useProgramNames } from './queries.ts';

/**
 * The keys are the values handed to sortKnowledge, so they must match the union type of the sort
 * state below.
 */
const SORTS = optionsOf({ updated: 'Newest first', az: 'A to Z' });
/**
 * Hides a cell while its container is narrower than Tailwind's 2xl size. Header and body cells of
 * a column must both carry it, or the remaining cells would stand under the wrong headings.
 */
const WHEN_WIDE = '@max-2xl:hidden';

/** The documents of a place as a table. */
export function LibraryKnowledgeList() {
  const { go } = useLibraryPlace();
  const [search, setSearch] = useKeptState('search', '');
  const [scope, setScope] = useKeptState('scope', 'any');
  const [sort, setSort] = useKeptState<'updated' | 'az'>('order', 'updated');
  // The scope choice has no part in this query, so docs is the list before narrowing by scope; the
  // count and the column checks below rely on that.
  const { listed, docs } = useDocsOfPlace(search);
  const programNames = useProgramNames();
  const update = useUpdateDoc();
  const deleting = useDeleteItem();
  // Where share is falsy, the menu leaves its item out. Both dialogs are drawn outside the rows,
  // so they don't depend on the menu that opened them staying open.
  const { share, dialog: shareDialog } = useKnowledgeShare();
  // Narrowing and sorting come before the cut to the first rows, so the rows shown are the first
  // of the whole result. Since filter makes a new array, docs keeps its order whatever
  // sortKnowledge does with its input.
  const [rows, more] = useFirstRows(
    sortKnowledge(
      docs.filter((doc) => inScope(doc, scope)),
      sort,
    ),
  );
  // The prefix keeps program ids apart from the fixed choices: a program with the id "all" becomes
  // "program:all". The empty state below tells the user to choose Any scope, so that label and its
  // text must change together.
  const scopes = [
    ...optionsOf({ any: 'Any scope', all: 'All rooms', none: 'No room' }),
    ...[...programNames].map(([id, label]) => ({ value: `program:${id}`, label })),
  ];

  // A column that has nothing to say of any document is no help in telling them apart.
  const hasScopes = docs.some(({ applicability }) => applicability?.scopeKey);
  // Judged over docs and not over the drawn rows, so that picking another scope doesn't make a
  // column come or go.
  const hasUses = docs.some(({ usageCount }) => usageCount > 0);

  return (
    <LibraryFrame search={search} onSearch={setSearch} listed={listed} count={docs.length}>
      <div className="flex shrink-0 gap-2 px-4 pt-3 pb-1">
        <Select
          aria-label="Applies to"
          size="sm"
          className="w-36"
          options={scopes}
          value={scope}
          onValueChange={setScope}
        />
        <Select
          aria-label="Order"
          size="sm"
          className="w-36"
          options={SORTS}
          value={sort}
          onValueChange={setSort}
        />
      </div>
      <Rows>
        <Table>
          <thead>
            <tr>
              <Th>Doc</Th>
              <Th className="w-31">Tavrin reads</Th>
              {hasScopes && <Th className={cn('w-30', WHEN_WIDE)}>Applies to</Th>}
              {hasUses && <Th className={cn('w-21', WHEN_WIDE)}>Used</Th>}
              <Th className="w-22">Updated</Th>
              <Th className="w-12">
                <span className="sr-only">Options</span>
              </Th>
            </tr>
          </thead>
          <tbody>
            {rows.map((doc) => {
              // One reading of the mode decides the label, the dimmed text, the bold "always" and
              // whether the menu offers Pause or Resume.
              const reads = readsMode(doc);
              const isPaused = reads === 'paused';
              const Icon = doc.sourceUrl ? Globe : BookOpen;
              const open = () => go({ doc: doc.id });
              // Pausing works from any other mode, but resuming sends the value for "relevant",
              // since the mode before the pause is not kept here. A doc read "always" that is
              // paused and then resumed is therefore read when relevant.
              const toggle = () =>
                update.mutate({
                  id: doc.id,
                  activationMode: READS_MODE_VALUE[isPaused ? 'relevant' : 'paused'],
                });
              return (
                <tr key={doc.id} className={cn('hover:bg-hover', isPaused ? 'text-ink-3' : 'text-ink-2')}>
                  <Td>
                    <button
                      type="button"
                      onClick={open}
                      className="flex min-h-12 w-full items-center gap-2.5 text-left"
                    >
                      <Icon className="text-ink-3" />
                      <span className="min-w-0">
                        <span className={cn('block truncate font-medium', !isPaused && 'text-ink')}>
                          {doc.title}
                        </span>
                        <span className="block truncate text-small">{subtitle(doc, programNames)}</span>
                      </span>
                    </button>
                  </Td>
                  <Td className={cn(reads === 'always' && 'font-semibold text-ink')}>{READS_LABEL[reads]}</Td>
                  {hasScopes && (
                    <Td className={cn('truncate', WHEN_WIDE)}>
                      {docScope(doc).kind !== 'none' && scopeLabel(doc, programNames)}
                    </Td>
                  )}
                  {hasUses && <Td className={WHEN_WIDE}>{usedLabel(doc.usageCount)}</Td>}
                  <Td>
                    <RelativeTime iso={doc.updatedAt} />
                  </Td>
                  <Td className="pl-1">
                    <Menu
                      align="end"
                      trigger={<IconButton icon={Ellipsis} label={`Options for ${doc.title}`} />}
                    >
                      <MenuItem icon={BookOpen} onSelect={open}>
                        Open
                      </MenuItem>
                      {share && (
                        <MenuItem icon={Share2} onSelect={() => share({ kind: 'doc', doc })}>
                          Share with organization
                        </MenuItem>
                      )}
                      <MenuItem icon={isPaused ? Play : Pause} onSelect={toggle}>
                        {isPaused ? 'Resume' : 'Pause'}
                      </MenuItem>
                      <MenuSeparator />
                      <MenuItem
                        icon={Trash2}
                        destructive
                        onSelect={() => deleting.askToDelete({ kind: 'doc', doc })}
                      >
                        Delete
                      </MenuItem>
                    </Menu>
                  </Td>
                </tr>
              );
            })}
          </tbody>
        </Table>
        {rows.length === 0 && (
          <EmptyState title="No doc has this scope" text="Choose Any scope to see them all." />
        )}
        {more}
      </Rows>
      {deleting.dialog}
      {shareDialog}
    </LibraryFrame>
  );
}

/** Drawn once the documents are there. */
function Rows({ children }: { children: ReactNode }) {
  const scroller = useRef<HTMLDivElement>(null);
  // The hook runs in this component and not in the list, so that it starts when the scroller
  // mounts with the table already inside. An empty scroller has no height to scroll through.
  useKeptScroll(scroller);
  return (
    <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto">
      {children}
    </div>
  );
}
