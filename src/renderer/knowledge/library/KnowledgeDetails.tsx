/*
 * Shows and edits the properties of a library item: how it is read, where it applies, its folder,
 * its source and the syncing of its web page. The fields serve both the side panel and other
 * callers, stacked or in two columns. There is no save button: each control sends its own
 * mutation, and what is shown comes back through the queries. Skills get just the reading choice,
 * their description and the usage.
 */
import { RefreshCw, Share2, Trash2 } from 'lucide-react';
import { useId, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { useDeleteItem, useKnowledgeShare, useUpdateDoc, useUpdateSkill } from './docActions.tsx';
import {
  factsOf,
  folderLabel,
  READS_LABEL,
  READS_MODE_VALUE,
  readsMode,
  SCHEDULE_LABEL,
  scopeLabel,
  subtitle,
  treatsAs,
  usedLabel,
  type LibraryItem,
  type ListedDoc,
} from './model.ts';
import { useFolders, useProgramNames, useRefreshLibrary } from './queries.ts';

/** The panel beside the page of a document. */
export function KnowledgeDetails({ doc, onDeleted }: { doc: ListedDoc; onDeleted: () => void }) {
  // The const assertion keeps `kind` a literal, without which the object would not fit the item
  // union that sharing, deleting and the fields expect.
  const item = { kind: 'doc', doc } as const;
  const deleting = useDeleteItem(onDeleted);
  const { share, dialog: shareDialog } = useKnowledgeShare();
  return (
    <aside aria-label="Details" className="w-62 shrink-0 overflow-y-auto p-1">
      <ItemFields item={item} isStacked />
      <div className="mt-5 flex flex-wrap gap-2">
        {share && (
          <Button size="sm" onClick={() => share(item)}>
            <Share2 /> Share with organization
          </Button>
        )}
        <Button size="sm" onClick={() => deleting.askToDelete(item)}>
          <Trash2 /> Delete
        </Button>
      </div>
      {deleting.dialog}
      {shareDialog}
    </aside>
  );
}

/**
 * Returns a bare pair with no wrapper, because the grid columns and the `[&>dd]` margin of the
 * list work on its direct children.
 */
const Row = ({ name, children }: { name: string; children: ReactNode }) => (
  <>
    <dt className="text-ink-2">{name}</dt>
    <dd className="min-w-0 break-words">{children}</dd>
  </>
);

/** Who reads a document or a skill and when, and where it came from. Every choice is stored at once. */
export function ItemFields({ item, isStacked = false }: { item: LibraryItem; isStacked?: boolean }) {
  return (
    <dl
      className={cn(
        'grid text-ui',
        isStacked ? 'gap-1 [&>dd]:mb-3' : 'grid-cols-[auto_minmax(0,1fr)] items-center gap-x-4 gap-y-2',
      )}
    >
      <Row name="Tavrin reads it">
        <ReadsChoice item={item} />
      </Row>
      {item.kind === 'doc' ? (
        <DocRows doc={item.doc} isFull={isStacked} />
      ) : (
        item.skill.description && <Row name="What it is for">{item.skill.description}</Row>
      )}
      <Row name="Used">{usedLabel(factsOf(item).usageCount)}</Row>
    </dl>
  );
}

function ReadsChoice({ item }: { item: LibraryItem }) {
  // The browser groups radios by name, so each mounted choice needs its own. With a shared name,
  // checking a radio for one item would clear that of another.
  const name = useId();
  const { id, reads } = factsOf(item);
  const updateDoc = useUpdateDoc();
  const updateSkill = useUpdateSkill();
  // Both hooks run on every render, as hooks may not be called conditionally. The kind of the item
  // then picks whose progress to follow.
  const { isPending, variables } = item.kind === 'doc' ? updateDoc : updateSkill;
  // While a change is on its way the new choice is shown, not the stored one. Pausing a skill
  // sends no mode, so the missing value is read as 'never'; `active: true` leaves the decision to
  // the mode. Once the mutation ends, also by failing, the stored value is shown again.
  const shown = isPending
    ? readsMode({ active: true, activationMode: variables.activationMode ?? 'never' })
    : reads;
  return (
    <div role="radiogroup" aria-label="Tavrin reads it" className="flex w-fit rounded-2 bg-well p-0.5">
      {optionsOf(READS_LABEL).map(({ value, label }) => (
        <label
          key={value}
          className="relative flex h-6.5 items-center rounded-1 px-2 font-medium whitespace-nowrap text-ink-2 has-checked:bg-sheet has-checked:text-accent-ink has-checked:shadow-1"
        >
          <input
            type="radio"
            name={name}
            checked={value === shown}
            onChange={() => {
              // Documents store a pause as the mode itself, while skills have a separate `active`
              // flag. Any other choice must therefore set that flag again, or a paused skill would
              // stay paused.
              const activationMode = READS_MODE_VALUE[value];
              if (item.kind === 'doc') updateDoc.mutate({ id, activationMode });
              // A paused skill keeps its mode.
              else if (activationMode === 'never') updateSkill.mutate({ id, active: false });
              else updateSkill.mutate({ id, activationMode, active: true });
            }}
            className="absolute inset-0 appearance-none rounded-1"
          />
          {label}
        </label>
      ))}
    </div>
  );
}

function DocRows({ doc, isFull }: { doc: ListedDoc; isFull: boolean }) {
  const { id, workspaceId, applicability } = doc;
  const { folders } = useFolders();
  const programNames = useProgramNames();
  const update = useUpdateDoc();
  // Refreshes after a failure as well, so the panel goes back to what is really stored.
  const change = api.knowledge.changeApplicability.useMutation({
    onError: toastError,
    onSettled: useRefreshLibrary(),
  });
  // The word 'none' stands for a document without an applicability. It is a value for the select
  // alone and is never sent.
  const scope = applicability?.scopeKey ?? 'none';
  const setScope = (scopeKey: string) => {
    // Leaves early where nothing would change, so no needless mutation goes out.
    if (scopeKey === 'none' || scopeKey === scope) return;
    // Only the scope is new. Usage and origin are carried over from the present record; without
    // one, the usage follows from how the document is treated. The time sent along is that of the
    // record this panel last saw, or null if there was none.
    change.mutate({
      workspaceId,
      targetType: 'knowledge_doc',
      targetId: id,
      scopeKey,
      usage: applicability?.usage ?? (treatsAs(doc) === 'instructions' ? 'instruction' : 'context'),
      originProgramId: applicability?.originProgramId ?? null,
      expectedUpdatedAt: applicability?.updatedAt ?? null,
    });
  };
  const scopes = [
    { value: '*', label: 'All rooms' },
    ...[...programNames].map(([programId, label]) => ({ value: `program:${programId}`, label })),
  ];
  // A select needs an option for its present value. For 'none', or for a program that is not among
  // the names, such an option is put in front with a label of its own.
  if (!scopes.some(({ value }) => value === scope)) {
    scopes.unshift({ value: scope, label: scopeLabel(doc, programNames) });
  }
  // May be empty, in which case the row for the source is left out.
  const source = subtitle(doc, programNames);

  return (
    <>
      <Row name="Applies to">
        <Select
          aria-label="Applies to"
          size="sm"
          className="max-w-58"
          options={scopes}
          value={scope}
          onValueChange={setScope}
        />
      </Row>
      {!doc.sourceVaultId && (
        <Row name="Folder">
          <Select
            aria-label="Folder"
            size="sm"
            className="max-w-58"
            options={folders.map(({ folder }) => ({ value: folder, label: folderLabel(folder) }))}
            value={doc.folder}
            onValueChange={(folder) => update.mutate({ id, folder })}
          />
        </Row>
      )}
      {isFull && (
        <Row name="Treated as">
          {treatsAs(doc) === 'instructions' ? 'Instructions to follow' : 'Background'}
        </Row>
      )}
      {source && <Row name="Source">{source}</Row>}
      {doc.sourceUrl && <PageSync doc={doc} />}
    </>
  );
}

/**
 * Rendered only for documents with a source address. The schedule is saved through the document,
 * while "Sync now" is a mutation of its own whose pending state swaps the icon.
 */
function PageSync({ doc: { id, syncSchedule, syncStatus, lastSyncedAt } }: { doc: ListedDoc }) {
  const { knowledgeDocs } = api.useUtils();
  const update = useUpdateDoc();
  const sync = api.knowledgeDocs.syncUrl.useMutation({
    onError: toastError,
    // Runs after a failed sync too, so that the status and time shown below are read again.
    onSettled: () => knowledgeDocs.invalidate(),
  });
  return (
    <Row name="Web page">
      <div className="flex flex-wrap items-center gap-1.5">
        <Select
          aria-label="When it syncs"
          size="sm"
          className="w-42"
          options={optionsOf(SCHEDULE_LABEL)}
          value={syncSchedule}
          onValueChange={(chosen) => update.mutate({ id, syncSchedule: chosen })}
        />
        <Button size="sm" pending={sync.isPending} onClick={() => sync.mutate({ id })}>
          {!sync.isPending && <RefreshCw />} Sync now
        </Button>
        {syncStatus === 'error' ? (
          <span className="text-small text-failed-ink">The page could not be read last time.</span>
        ) : (
          lastSyncedAt && <RelativeTime iso={lastSyncedAt} className="text-small text-ink-2" />
        )}
      </div>
    </Row>
  );
}
