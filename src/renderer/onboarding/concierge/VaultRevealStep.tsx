/*
 * Shows what the import of a notes folder has yielded while entities are still being found. The
 * vault's summary is fetched once for the notes and folders; the graph statistics are polled until
 * they settle or the poll budget runs out. KnowledgeImportReveal turns both into rows of tags.
 * Continue is never held back by either query.
 */
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { countOf } from '#shared/countOf.ts';
import { ROWS, Step } from '#renderer/ui/Step.tsx';

const POLL_MS = 2000;
/**
 * At 2000 ms apart, 30 polls give the graph about a minute to produce its first entities.
 */
const MAX_POLLS = 30;

interface VaultRevealStepProps {
  workspaceId: string;
  vaultId: string;
  onContinue: () => void;
  onBack: () => void;
}

export function VaultRevealStep({ workspaceId, vaultId, onContinue, onBack }: VaultRevealStepProps) {
  const insights = api.knowledgeDocs.vaultInsights.useQuery({ workspaceId, vaultId });
  const [pollsLeft, setPollsLeft] = useState(MAX_POLLS);
  // The interval turns false when no polls are left, which stops the polling.
  const { data: graph, dataUpdatedAt } = api.knowledge.getStats.useQuery(
    { workspaceId },
    { staleTime: 0, refetchInterval: pollsLeft > 0 && POLL_MS },
  );
  const total = graph?.totalEntities ?? 0;
  // A total of zero does not count as settled even if nothing is building, since the search may
  // not have begun yet.
  const isSettled = total > 0 && !graph?.building;
  const [countedAt, setCountedAt] = useState(0);
  // Counts a poll during render: React renders again at once with the new state, and the
  // comparison keeps that from looping. dataUpdatedAt changes with successful fetches only, so a
  // failed one costs nothing. The first result takes 30 to 29; a settled graph sets 0. A later
  // refetch can go below zero, hence the checks with > 0 and <= 0.
  if (dataUpdatedAt !== countedAt) {
    setCountedAt(dataUpdatedAt);
    setPollsLeft(isSettled ? 0 : pollsLeft - 1);
  }

  return (
    <Step
      eyebrow="Step 5 · Your notes"
      title={insights.data?.noteCount ? 'Your notes are now knowledge' : 'Reading your notes…'}
      text={
        <>
          Tavrin keeps your folder structure and your own links. Ask it anything and it answers from these,
          with citations back to the note. You'll find them any time under{' '}
          <b className="font-medium text-ink">Knowledge → Folders</b>.
        </>
      }
      onBack={onBack}
      actions={
        <Button variant="accent" onClick={onContinue}>
          Continue
        </Button>
      }
    >
      {insights.isPending && <LoadingRows />}
      {insights.isError && (
        <p>
          Your notes imported, but we couldn't summarize them just now. Nothing is lost — they're in
          Knowledge.
        </p>
      )}
      {insights.data && (
        <KnowledgeImportReveal
          stats={insights.data}
          entities={{
            byType: graph?.entitiesByType ?? {},
            total,
            building: graph?.building ?? false,
            gaveUp: pollsLeft <= 0 && total === 0,
          }}
        />
      )}
    </Step>
  );
}

interface RevealProps {
  stats: {
    noteCount: number;
    topFolders: { folder: string; count: number }[];
    sampleNotes: { title: string }[];
  };
  entities: { byType: Record<string, number>; total: number; building: boolean; gaveUp: boolean };
}

function KnowledgeImportReveal({ stats, entities: { byType, total, building, gaveUp } }: RevealProps) {
  const found = Object.entries(byType).map(([type, count]) => `${type} · ${count}`);
  // Giving up wins over the other note. With 12 entities and building true, the tags appear along
  // with "Still looking"; once building ends, this is false and nothing is drawn.
  const still = gaveUp
    ? 'None found yet. Your notes can be searched all the same.'
    : (building || total === 0) && 'Still looking. You need not wait for it.';
  // Tags double as React keys further down, so equal ones, such as two notes with the same title,
  // are merged through a Set first.
  const rows = [
    { name: countOf(stats.noteCount, 'note'), tags: stats.sampleNotes.map(({ title }) => title) },
    {
      name: 'Folders',
      tags: stats.topFolders.map(({ folder, count }) => `${folder || 'Top folder'} · ${count}`),
    },
    { name: 'People and topics', tags: found, note: still },
  ];
  return (
    <dl className={ROWS}>
      {rows.map(({ name, tags, note }) => (
        <div key={name} className="flex gap-3 py-3 text-ui">
          <dt className="w-32 shrink-0 font-medium">{name}</dt>
          <dd className="flex min-w-0 flex-wrap gap-1.5 text-ink-2">
            {[...new Set(tags)].map((tag) => (
              <Pill key={tag} className="max-w-full">
                <span className="truncate">{tag}</span>
              </Pill>
            ))}
            {note}
          </dd>
        </div>
      ))}
    </dl>
  );
}
