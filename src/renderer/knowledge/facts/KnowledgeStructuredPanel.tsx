/*
 * Loads entities, claims and projections of a workspace and shows them in tabs, or one of the
 * lists alone when only is given. All queries start with the panel, whichever tab is open, so
 * switching tabs needs no new request. contentOf picks the queries behind a tab and settles
 * between error, loading and content. A line of totals above comes from a query of its own.
 */
import { Brain } from 'lucide-react';
import { useMemo, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { countOf } from '#shared/countOf.ts';
import { countEntities, typeLabel, type Projection } from '../graph/entities.ts';
import { VirtualRows } from '../VirtualRows.tsx';
import { ClaimsTab } from './ClaimsTab.tsx';
import { EntitiesTab } from './EntitiesTab.tsx';

/**
 * The order here is the order of the tabs, and the ids also give their labels. A new id needs its
 * entry in the query table of contentOf and a branch there too, because the last return takes
 * whatever is left as projections.
 */
const TABS = ['entities', 'claims', 'projections'] as const;
type TabId = (typeof TABS)[number];

const KIND_COLORS = { entity: 'var(--series-1)', topic: 'var(--series-6)' };
const EXCERPT_CHARS = 300;
/**
 * Makes cached answers count as stale at once, so mounting the panel again refetches them.
 */
const FRESH = { staleTime: 0 };

/** Shows what the graph holds, and changes nothing. */
export function KnowledgeStructuredPanel({ workspaceId, only }: { workspaceId: string; only?: TabId }) {
  // Has no effect on what is shown while only is set.
  const [tab, setTab] = useState<TabId>('entities');
  const entities = api.knowledge.listEntities.useQuery({ workspaceId }, FRESH);
  const projections = api.knowledge.listProjections.useQuery({ workspaceId }, FRESH);
  // Claims are asked for once per status. The active ones are also needed alone, for the entities
  // tab.
  const active = api.knowledge.listClaims.useQuery({ workspaceId, status: 'active' }, FRESH);
  const disputed = api.knowledge.listClaims.useQuery({ workspaceId, status: 'disputed' }, FRESH);
  const archived = api.knowledge.listClaims.useQuery({ workspaceId, status: 'archived' }, FRESH);
  const superseded = api.knowledge.listClaims.useQuery({ workspaceId, status: 'superseded' }, FRESH);
  // Joins what has arrived so far, with a pending query counting as empty. The memo keeps the same
  // array between renders, and ClaimsTab depends on that to avoid filtering again.
  const allClaims = useMemo(
    () => [active.data, disputed.data, archived.data, superseded.data].flatMap((claims) => claims ?? []),
    [active.data, disputed.data, archived.data, superseded.data],
  );

  // The order of the checks matters: an error wins over loading, and both win over content.
  // Without that, a failed query would look like an empty list.
  const contentOf = (id: TabId) => {
    const queries = {
      entities: [entities],
      claims: [active, disputed, archived, superseded],
      projections: [projections],
    }[id];
    // Shows the first failure only, and retry refetches just that query. If another has failed as
    // well, its error shows next.
    const failed = queries.find((query) => query.isError);
    if (failed) return <ErrorState text={failed.error.message} onRetry={() => void failed.refetch()} />;
    // Waits for the first query alone. On the claims tab the active claims appear as soon as they
    // are there, and the other statuses join them later.
    if (queries[0]?.isPending) return <LoadingRows />;
    if (id === 'claims') return <ClaimsTab claims={allClaims} />;
    // Gets active claims only, so the counts on the cards leave out disputed, archived and
    // superseded ones.
    if (id === 'entities') return <EntitiesTab entities={entities.data ?? []} claims={active.data ?? []} />;
    return <ProjectionsTab projections={projections.data ?? []} />;
  };

  return (
    <>
      <Statistics workspaceId={workspaceId} />
      {only ? (
        contentOf(only === 'claims' ? 'claims' : 'entities')
      ) : (
        <Tabs
          label="What the graph holds"
          tabs={TABS.map((value) => ({ value, label: typeLabel(value) }))}
          value={tab}
          onValueChange={setTab}
          className="flex min-h-0 flex-1 flex-col *:first:px-4"
        >
          <TabPanel value={tab} className="flex min-h-0 flex-1 flex-col -outline-offset-2">
            {contentOf(tab)}
          </TabPanel>
        </Tabs>
      )}
    </>
  );
}

/**
 * The dashes stand for both loading and failure, as this line shows no error of its own. Disputed
 * and stale counts appear only above zero.
 */
function Statistics({ workspaceId }: { workspaceId: string }) {
  const { data: stats } = api.knowledge.getStats.useQuery({ workspaceId }, FRESH);
  return (
    <p className="flex h-10 shrink-0 items-center gap-1.5 px-4 text-ui text-ink-2">
      <Brain />
      {stats
        ? `${countEntities(stats.totalEntities)} · ${countOf(stats.totalClaims, 'claim')}`
        : '— entities · — claims'}
      {stats && stats.disputedClaims > 0 && (
        <span>
          · <span className="text-failed-ink">{stats.disputedClaims} disputed</span>
        </span>
      )}
      {stats && stats.staleProjections > 0 && (
        <span>
          · <span className="text-needs-ink">{stats.staleProjections} stale</span>
        </span>
      )}
    </p>
  );
}

function ProjectionsTab({ projections }: { projections: readonly Projection[] }) {
  if (projections.length === 0)
    return (
      <p className="p-4 text-ui text-ink-2">
        No projections yet. Run "Extract Learnings" to generate topic summaries.
      </p>
    );
  return (
    <VirtualRows label="Projections" rows={projections} rowHeight={120}>
      {(projection) => <ProjectionCard projection={projection} />}
    </VirtualRows>
  );
}

/**
 * A body of exactly 300 characters is shown whole, and one of 301 is cut to 300 with an ellipsis
 * added. The length is counted in UTF-16 units, so an emoji can count as two or more.
 */
function ProjectionCard({
  projection: { kind, title, stale, body, generatedAt, generator },
}: {
  projection: Projection;
}) {
  return (
    <article className="grid grid-cols-1 gap-1.5 border-b border-line px-4 py-3">
      <header className="flex items-center gap-2">
        <Pill className="border bg-transparent" style={{ borderColor: KIND_COLORS[kind] }}>
          {typeLabel(kind)}
        </Pill>
        <h2 className="truncate font-semibold">{title}</h2>
        {stale && <Pill tone="failed">Stale</Pill>}
      </header>
      <p className="max-w-176 text-ui text-ink-2 wrap-anywhere">
        {body.length > EXCERPT_CHARS ? `${body.slice(0, EXCERPT_CHARS)}…` : body}
      </p>
      <footer className="flex gap-2 text-small text-ink-3">
        {new Date(generatedAt).toLocaleDateString()}
        {generator && <span className="font-mono">{generator}</span>}
      </footer>
    </article>
  );
}
