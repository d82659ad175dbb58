/*
 * Shows what an agent is linked to and lets the owner link, unlink and read those items. The form
 * holds only ids; names are looked up from the workspace's lists on each draw, so a renamed item
 * shows its new name and a deleted one a placeholder. A toggle in a list hands the whole new id
 * list to `change`, so nothing here is stored on the server. Opening a linked item sets one
 * preview state, which leads either to a document fetched by id or to a memory item that is
 * already loaded.
 */
import { Plus, X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { ExternalLink } from '#renderer/chat/results/ExternalLink.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { findMemoryTopic } from '#shared/memoryTopics.ts';
import { cut, memoryItemLabel, toggled, type FormProps } from './agentForm.ts';

/** A workspace may hold thousands: the search finds the rest. */
const OFFERED_AT_ONCE = 50;

export function LinkedItems({ form, change }: FormProps) {
  const inWorkspace = { workspaceId: useActiveProjectId() };
  const { data: docs } = api.knowledgeDocs.list.useQuery(inWorkspace);
  const { data: memories } = api.memory.list.useQuery(inWorkspace);
  const { data: skills } = api.skills.list.useQuery(inWorkspace);
  const { data: entities } = api.knowledge.listEntities.useQuery(inWorkspace);
  // Claims serve only to name links that exist, as the dialog offers entities alone. Without a
  // linked key that starts with 'claim:' the query stays off.
  const { data: claims } = api.knowledge.listClaims.useQuery(inWorkspace, {
    enabled: form.linkedKnowledgeIds.some((key) => key.startsWith('claim:')),
  });
  // One value for all kinds, so two previews cannot be open together. The kind also keeps
  // guideline and context file apart, which share the same document ids.
  const [preview, setPreview] = useState<{ kind: 'guideline' | 'context' | 'memory'; id: string }>();
  const close = () => setPreview(undefined);
  // Taken from the loaded list, with no query of its own. If the item has left that list, this is
  // undefined and no dialog is drawn, even though `preview` is still set.
  const memory = preview?.kind === 'memory' ? memories?.find(({ id }) => id === preview.id) : undefined;

  // Linked knowledge is keyed as `kind:id`. While its name is unknown, 'entity:ab12cd34' reads
  // 'entity: entity ab12cd…'. A string comes back in every case, so LinkedList does not treat
  // these keys as deleted and needs no `missing` text for them.
  function knowledgeLabel(key: string): string {
    const [kind, id = ''] = key.split(':');
    const short = `${id.slice(0, 6)}…`;
    if (kind === 'entity')
      return `entity: ${entities?.find((one) => one.id === id)?.canonicalName ?? `entity ${short}`}`;
    if (kind === 'projection') return `projection: page ${short}`;
    // A key of another kind is shown as it stands, so that it can still be recognised and
    // unlinked.
    if (kind !== 'claim') return key;
    const claim = claims?.find((one) => one.id === id);
    return `claim: ${claim ? cut(claim.statement, 40) : `claim ${short}`}`;
  }
  // Binds one linked field of the form to a list. The Knowledge list replaces `ids` after this
  // spread to hide keys with no id after the colon; `onToggle` still works on the full field, so
  // the hidden keys survive a change.
  const list = (field: Extract<keyof typeof form, `linked${string}`>) => ({
    ids: form[field],
    onToggle: (id: string, on: boolean) => change({ [field]: toggled(form[field], id, on) }),
  });
  // Guidelines and context files are offered from the same documents, so one document can be
  // linked in both lists. Undefined until the query has data, which LinkedList reads as not yet
  // known.
  const documents = docs?.map(({ id, title }) => ({ id, label: title }));
  return (
    <PageGroup title="What it knows">
      <Sheet className="divide-y divide-line text-ui">
        <LinkedList
          title="Guidelines"
          missing="Deleted guideline"
          items={documents}
          {...list('linkedGuidelines')}
          onOpen={(id) => setPreview({ kind: 'guideline', id })}
        />
        <LinkedList
          title="Context files"
          missing="Deleted file"
          items={documents}
          {...list('linkedContextFiles')}
          onOpen={(id) => setPreview({ kind: 'context', id })}
        />
        <LinkedList
          title="Memory"
          missing={memoryItemLabel(undefined)}
          items={memories?.map((item) => ({ id: item.id, label: memoryItemLabel(item) }))}
          {...list('linkedMemoryItems')}
          onOpen={(id) => setPreview({ kind: 'memory', id })}
        />
        <LinkedList
          title="Knowledge"
          items={entities?.map(({ id, canonicalName, summary }) => ({
            id: `entity:${id}`,
            label: summary ? `${canonicalName} — ${summary.slice(0, 40)}` : canonicalName,
          }))}
          {...list('linkedKnowledgeIds')}
          ids={form.linkedKnowledgeIds.filter((key) => key.split(':')[1])}
          labelOf={knowledgeLabel}
        />
        <LinkedList
          title="Skills"
          missing="Deleted skill"
          items={skills?.map(({ id, name }) => ({ id, label: name }))}
          {...list('linkedSkills')}
        />
      </Sheet>
      {preview && preview.kind !== 'memory' && (
        <DocumentPreview id={preview.id} isGuideline={preview.kind === 'guideline'} onClose={close} />
      )}
      {memory && (
        <Preview title={memoryItemLabel(memory)} text={memory.content} onClose={close}>
          Memory item <Pill>{memory.type}</Pill>
          {memory.category && <Pill>{findMemoryTopic(memory.category)?.label ?? memory.category}</Pill>}
          {memory.source && `from ${memory.source}`}
        </Preview>
      )}
    </PageGroup>
  );
}

interface LinkedListProps {
  title: string;
  ids: string[];
  /** What can be linked. Until it is known nothing counts as deleted. */
  items: { id: string; label: string }[] | undefined;
  /**
   * Stands in for the name of an id that the loaded `items` do not contain.
   */
  missing?: string;
  /**
   * Goes before the label in `items`, but only for what is linked; the dialog shows the labels of
   * `items`.
   */
  labelOf?: (id: string) => string;
  onToggle: (id: string, on: boolean) => void;
  /**
   * Without it, as for knowledge and skills, a linked item is plain text and not a button.
   */
  onOpen?: (id: string) => void;
}

function LinkedList({ title, ids, items, missing, labelOf, onToggle, onOpen }: LinkedListProps) {
  // Holds both the search and whether the dialog is open: undefined is closed, '' is open with no
  // filter. Closing therefore also forgets the search.
  const [query, setQuery] = useState<string>();
  // Ignores case and matches anywhere in the label. An empty search matches everything; with 120
  // matches the dialog draws 50 and says that there are 70 others.
  const found = items?.filter(({ label }) => label.toLowerCase().includes(query?.toLowerCase() ?? '')) ?? [];
  return (
    <div className="grid grid-cols-[7rem_minmax(0,1fr)_auto] items-start gap-3 px-4 py-2.5">
      <h3 className="py-1 text-body font-semibold">{title}</h3>
      <div className="flex min-h-7 flex-wrap items-center gap-1.5">
        {ids.length === 0 && <span className="text-ink-3">Nothing linked</span>}
        {ids.map((id) => {
          // `??` and not `||`: an empty title is still a known item, which can be opened and then
          // reads 'Untitled'.
          const known = labelOf?.(id) ?? items?.find((item) => item.id === id)?.label;
          // An id without a name is deleted only if the items have loaded; before that it shows
          // '…'.
          const label = known ?? (items ? missing : '…');
          return (
            <span key={id} className="flex max-w-full items-center rounded-2 bg-well pl-2.5">
              {known !== undefined && onOpen ? (
                <button type="button" className="truncate py-1 hover:underline" onClick={() => onOpen(id)}>
                  {label || 'Untitled'}
                </button>
              ) : (
                <span className={cn('truncate', known === undefined && 'text-ink-2 italic')}>{label}</span>
              )}
              <IconButton icon={X} label={`Unlink ${label}`} onClick={() => onToggle(id, false)} />
            </span>
          );
        })}
      </div>
      <Button
        size="sm"
        aria-label={`Link ${title.toLowerCase()}`}
        disabled={!items}
        onClick={() => setQuery('')}
      >
        <Plus /> Link
      </Button>
      {query !== undefined && (
        <Dialog
          open
          onOpenChange={() => setQuery(undefined)}
          title={`Link ${title.toLowerCase()}`}
          actions={<Button onClick={() => setQuery(undefined)}>Done</Button>}
        >
          <SearchField label="Search" value={query} onChange={setQuery} />
          <div className="mt-3 grid gap-2 text-ui">
            {found.slice(0, OFFERED_AT_ONCE).map(({ id, label }) => (
              <Checkbox
                key={id}
                label={label}
                checked={ids.includes(id)}
                onCheckedChange={(on) => onToggle(id, on)}
              />
            ))}
            {found.length === 0 && (
              <p className="text-ink-2">{query ? 'Nothing matches.' : 'This workspace has none yet.'}</p>
            )}
            {found.length > OFFERED_AT_ONCE && (
              <p className="text-ink-2">Search to find the other {found.length - OFFERED_AT_ONCE}.</p>
            )}
          </div>
        </Dialog>
      )}
    </div>
  );
}

/**
 * Fetches the document by id, because the list above keeps only its id and title. Closing unmounts
 * this component, as the parent draws it only while a preview is set.
 */
function DocumentPreview({
  id,
  isGuideline,
  onClose,
}: {
  id: string;
  /**
   * Picks the caption and the title for an untitled document; the query is the same for both
   * kinds.
   */
  isGuideline: boolean;
  onClose: () => void;
}) {
  const { data: doc, error } = api.knowledgeDocs.getById.useQuery({ id });
  // Comes before the check for data. A failed fetch that has no document would otherwise draw
  // nothing, and the click would seem to have had no effect.
  if (error)
    return <Preview title="This document could not be read" text={error.message} onClose={onClose} />;
  if (!doc) return null;
  return (
    <Preview
      title={doc.title || (isGuideline ? 'Untitled guideline' : 'Untitled')}
      text={doc.content}
      onClose={onClose}
    >
      {isGuideline ? (
        <>
          Guideline <Pill>{doc.activationMode.replace('_', ' ')}</Pill> {!doc.active && 'inactive'}
        </>
      ) : (
        <>
          Context file {doc.domain && <Pill>{doc.domain}</Pill>}
          {doc.sourceUrl && (
            <ExternalLink url={doc.sourceUrl} className="break-all">
              {doc.sourceUrl}
            </ExternalLink>
          )}
        </>
      )}
    </Preview>
  );
}

interface PreviewProps {
  title: string;
  text: string;
  /**
   * Must clear the state that draws the preview: the dialog is open for as long as it is mounted,
   * so it cannot close by itself.
   */
  onClose: () => void;
  /** The caption. */
  children?: ReactNode;
}

/**
 * The text is drawn as plain text with its line breaks kept, so markup in a document shows as
 * typed.
 */
const Preview = ({ title, text, onClose, children }: PreviewProps) => (
  <Dialog
    open
    onOpenChange={onClose}
    title={title}
    className="max-w-160"
    description={children && <span className="flex flex-wrap items-center gap-2">{children}</span>}
    actions={<Button onClick={onClose}>Close</Button>}
  >
    <p className="break-words whitespace-pre-wrap">{text || '(empty)'}</p>
  </Dialog>
);
