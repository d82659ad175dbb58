/*
 * Sums up an imported folder with its counts and a few note titles, and adds what the knowledge
 * graph of the workspace holds. The two come from separate queries: the folder figures decide
 * between error, loading and result, while the graph line appears once its numbers are there and
 * is polled for as long as this is shown.
 */
import { FileText, FolderOpen, Link2, type LucideIcon } from 'lucide-react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';

const POLL_MS = 3000;

/**
 * The order of the keys is the order in the sentence, and a type without an entry here isn't
 * mentioned.
 */
const ENTITY_PLURALS = {
  person: 'people',
  project: 'projects',
  organization: 'organizations',
  topic: 'topics',
  decision: 'decisions',
};

const describeEntities = (counts: Partial<Record<string, number>>): string =>
  Object.entries(ENTITY_PLURALS)
    .flatMap(([type, plural]) => {
      // A missing type counts as zero, and flatMap drops the empty array, so no stray comma is
      // left. Counts of 1 person and 3 topics give "1 person, 3 topics".
      const count = counts[type] ?? 0;
      return count > 0 ? `${count} ${count === 1 ? type : plural}` : [];
    })
    .join(', ');

/** What the import of a folder has brought. */
export function ImportReveal({ vaultId }: { vaultId: string }) {
  const workspaceId = useActiveProjectId();
  const { data: insights, isError } = api.knowledgeDocs.vaultInsights.useQuery({ workspaceId, vaultId });
  const { data: graph } = api.knowledge.getStats.useQuery({ workspaceId }, { refetchInterval: POLL_MS });
  // Has to come before the loading test: a query that failed at first has no data either and would
  // go on showing loading rows.
  if (isError)
    return <p className="text-ui">Your notes are in Knowledge, but could not be summed up just now.</p>;
  if (!insights) return <LoadingRows />;
  const entities = describeEntities(graph?.entitiesByType ?? {});
  return (
    <div className="grid gap-3 text-ui text-ink-2">
      <div className="grid grid-cols-3 gap-2">
        <Tile icon={FileText} value={insights.noteCount} label="note" />
        <Tile icon={FolderOpen} value={insights.folderCount} label="folder" />
        <Tile icon={Link2} value={insights.connectionCount} label="link" />
      </div>
      {insights.sampleNotes.length > 0 && (
        <p>Among them: {insights.sampleNotes.map(({ title }) => title).join(', ')}.</p>
      )}
      {entities && <p>Tavrin knows of {entities}.</p>}
      {insights.truncated && <p>The folder is large, so these figures cover only a part of it.</p>}
    </div>
  );
}

/**
 * The plural is made by adding an s, so a label must allow that: 1 gives "note", 0 and 2 give
 * "notes".
 */
function Tile({ icon: Icon, value, label }: { icon: LucideIcon; value: number; label: string }) {
  return (
    <div className="rounded-3 bg-well p-3">
      <span className="mb-2 grid size-7 place-items-center rounded-2 bg-accent-tint text-accent-ink">
        <Icon />
      </span>
      <p className="text-head text-ink">{value.toLocaleString()}</p>
      <p className="text-small">{value === 1 ? label : `${label}s`}</p>
    </div>
  );
}
