/*
 * Shows a workspace's knowledge graph, or, while there is none to show, an error, loading rows or
 * an offer to build it. Once there are entities, Explorer turns the data and claims into a graph,
 * cuts it down by the filters, and hands the result to the picture, the legend and the detail
 * pane. Filters, zoom and selection live in Explorer, and the children report changes back to it.
 * The state of a build is held above both screens, so it outlives the switch between them.
 */
import { Minus, Plus, RefreshCw, Waypoints } from 'lucide-react';
import { useMemo, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { countOf } from '#shared/countOf.ts';
import {
  claimsBySubject,
  countEntities,
  typeLabel,
  typesAmong,
  type BuildResult,
  type Claim,
} from './entities.ts';
import { countLine, shownPart, toGraph, type GraphData, type GraphFilters } from './graphModel.ts';
import { GraphPicture } from './GraphPicture.tsx';
import { NodeDetail } from './NodeDetail.tsx';
import { TypeDot } from './TypeBadge.tsx';
import { countMemories, setbackOf, useBuildGraph } from './useBuildGraph.ts';

const POLL_MS = 3000;
/**
 * In rising order, as zoomBy steps through it by index. The starting zoom of 1 must be in the
 * list, or it would have no neighbours to step to.
 */
const ZOOMS = [0.6, 0.8, 1, 1.2, 1.5, 2, 3];
/**
 * Values are strings for the Select and are turned back with Number. 0 must be among them, being
 * the starting filter.
 */
const MIN_DEGREES = [0, 1, 2, 3, 5].map((degree) => ({
  value: String(degree),
  label: degree === 0 ? 'Any number of links' : `At least ${countOf(degree, 'link')}`,
}));
/**
 * One shared array: a new one on each render would make a new graph, and with it a new layout,
 * each time.
 */
const NO_CLAIMS: Claim[] = [];

type Build = ReturnType<typeof useBuildGraph>;

/**
 * Two entities with one dropped and no claims or pages read "Graph built — 2 entities (1
 * merged/dropped), 0 claims, 0 wiki pages".
 */
function describeBuild({
  entitiesCreated,
  consolidationDropped,
  claimsCreated,
  wikiPagesCreated,
}: BuildResult) {
  const suffix = consolidationDropped ? ` (${consolidationDropped} merged/dropped)` : '';
  return `Graph built — ${countEntities(entitiesCreated)}${suffix}, ${countOf(claimsCreated, 'claim')}, ${countOf(wikiPagesCreated, 'wiki page')}`;
}

export function KnowledgeGraphView({ workspaceId }: { workspaceId: string }) {
  const graph = api.knowledge.getGraph.useQuery(
    { workspaceId },
    // The background may fill an empty graph at any time.
    { staleTime: 0, refetchInterval: ({ state }) => (state.data?.entities.length === 0 ? POLL_MS : false) },
  );
  const claims = api.knowledge.listClaims.useQuery({ workspaceId, status: 'active' }, { staleTime: 0 });
  const build = useBuildGraph(describeBuild);
  const props = { workspaceId, build };

  // An error fills the screen only while there is no data, so a failed refetch leaves the graph in
  // place.
  if (!graph.data && graph.error)
    return <ErrorState text={graph.error.message} onRetry={() => void graph.refetch()} />;
  // Claims are waited for because their counts go into the graph, and late ones would lay it out
  // anew. If they fail to load, the graph is shown without any.
  if (!graph.data || claims.isPending) return <LoadingRows />;
  if (graph.data.entities.length === 0) return <EmptyGraph {...props} />;
  return <Explorer {...props} data={graph.data} claims={claims.data ?? NO_CLAIMS} />;
}

/**
 * Either reports that the background is at work, or asks the user to build and tells how the last
 * build ended.
 */
function EmptyGraph({ workspaceId, build }: { workspaceId: string; build: Build }) {
  const { data: stats } = api.knowledge.getStats.useQuery({ workspaceId }, { refetchInterval: POLL_MS });
  const pending = stats?.pendingSources ?? 0;
  // Waiting sources count as progress only if enrichment is enabled and not held up. Otherwise the
  // spinner would promise work that is not under way.
  const isMapping = stats?.building || (pending > 0 && stats?.enrichmentEnabled && !stats.isHeldUp);
  // Once a build has been started from here, its own progress and result are shown instead of the
  // background's.
  if (isMapping && build.isIdle) {
    const rest = pending > 0 ? ` — ${countOf(pending, 'source')} to go.` : '.';
    return (
      <div role="status" className="m-auto grid justify-items-center">
        <Spinner className="size-5 text-ink-3" />
        <EmptyState
          className="pt-2"
          title="Tavrin is mapping your knowledge"
          text={`People, projects, and how they connect are being extracted in the background${rest} Your notes and docs are already searchable while this fills in.`}
          action={
            !stats?.building && (
              <Button size="sm" onClick={() => build.mutate({ workspaceId })}>
                Map it now
              </Button>
            )
          }
        />
      </div>
    );
  }

  const result = build.data;
  // A setback becomes the text under the title. A result without one, yet still no entities, is
  // titled as having found none.
  const setback = result && setbackOf(result);
  return (
    <EmptyState
      className="m-auto"
      icon={Waypoints}
      title={result && !setback ? 'No entities found in your memories' : 'No knowledge graph yet'}
      text={setback ?? explainEmptiness(result)}
      action={
        <>
          <Button variant="accent" pending={build.isPending} onClick={() => build.mutate({ workspaceId })}>
            {build.isPending ? 'Building graph…' : result ? 'Retry Build' : 'Build Knowledge Graph'}
          </Button>
          {build.isPending && (
            <p className="mt-2 text-small text-ink-3">
              This may take a minute while AI extracts knowledge from your memories.
            </p>
          )}
        </>
      }
    />
  );
}

/**
 * Without a result no build has been run, so the text says what one would do. With a result it
 * tells how much was read and what to try next.
 */
function explainEmptiness(result: BuildResult | undefined): string {
  if (!result)
    return 'Build the graph from your existing memory and conversations. Tavrin will use AI to extract entities, claims, and relationships.';
  const advice =
    result.outcome === 'no_model'
      ? 'To build a richer graph, configure an AI model under Settings — Tavrin will extract entities and relationships from your conversations automatically.'
      : 'Add docs or chat about your customers and work, then build again.';
  return `Processed ${countMemories(result.processed)} but extracted 0 entities. ${advice}`;
}

interface ExplorerProps {
  workspaceId: string;
  build: Build;
  data: GraphData;
  claims: Claim[];
}

function Explorer({ workspaceId, build, data, claims }: ExplorerProps) {
  const [filters, setFilters] = useState<GraphFilters>({
    hiddenTypes: [],
    minDegree: 0,
    showsFiles: true,
    showsCooccurrence: false,
  });
  const [zoom, setZoom] = useState(1);
  // The id and not the node, as new data makes new node objects.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const claimsOf = useMemo(() => claimsBySubject(claims), [claims]);
  // The claim count of each entity is passed in, 0 for one without claims. A new graph object
  // restarts the layout, so one is made only when the data or the claims change.
  const graph = useMemo(() => toGraph(data, (id) => claimsOf.get(id)?.length ?? 0), [data, claimsOf]);
  const shown = useMemo(() => shownPart(graph, filters), [graph, filters]);
  // A node that the filters hide is not selected, which closes its pane. The id is kept, so
  // showing the node again selects it again.
  const selected = shown.nodes.find(({ id }) => id === selectedId);
  const change = (changes: Partial<GraphFilters>) => setFilters({ ...filters, ...changes });
  // Past either end the list gives undefined and the zoom stays as it is: from 3 upwards or 0.6
  // downwards.
  const zoomBy = (steps: number) => setZoom(ZOOMS[ZOOMS.indexOf(zoom) + steps] ?? zoom);

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex min-h-11 shrink-0 flex-wrap items-center gap-x-4 gap-y-1 border-b border-line py-1 pr-2 pl-4">
        <h2 className="sr-only">Knowledge graph</h2>
        <p className="mr-auto text-small text-ink-2">{countLine(graph, shown, filters.showsFiles)}</p>
        <Checkbox
          label="Documents"
          checked={filters.showsFiles}
          onCheckedChange={(showsFiles) => change({ showsFiles })}
        />
        <Checkbox
          label="Co-occurrence links"
          checked={filters.showsCooccurrence}
          onCheckedChange={(showsCooccurrence) => change({ showsCooccurrence })}
        />
        <Select
          aria-label="Fewest links"
          size="sm"
          className="w-auto"
          options={MIN_DEGREES}
          value={String(filters.minDegree)}
          onValueChange={(degree) => change({ minDegree: Number(degree) })}
        />
        <IconButton
          icon={RefreshCw}
          label="Rebuild graph"
          pending={build.isPending}
          onClick={() => build.mutate({ workspaceId })}
        />
      </div>
      <div className="flex min-h-0 flex-1">
        <div className="flex min-w-0 flex-1 flex-col">
          <div className="relative min-h-0 flex-1">
            <GraphPicture
              graph={graph}
              shown={shown}
              zoom={zoom}
              selected={selected}
              onSelect={setSelectedId}
            />
            <div className="absolute bottom-3 left-4 flex items-center rounded-2 border border-line-2 bg-sheet p-0.5 text-small">
              <IconButton
                icon={Minus}
                label="Zoom out"
                disabled={zoom === ZOOMS[0]}
                onClick={() => zoomBy(-1)}
              />
              <span className="w-9 text-center">{Math.round(zoom * 100)}%</span>
              <IconButton
                icon={Plus}
                label="Zoom in"
                disabled={zoom === ZOOMS.at(-1)}
                onClick={() => zoomBy(1)}
              />
            </div>
          </div>
          <Legend
            types={typesAmong(data.entities)}
            hidden={filters.hiddenTypes}
            onChange={(hiddenTypes) => change({ hiddenTypes })}
          />
        </div>
        {selected && (
          <NodeDetail
            node={selected}
            shown={shown}
            claims={claimsOf.get(selected.id) ?? []}
            onSelect={setSelectedId}
          />
        )}
      </div>
    </div>
  );
}

interface LegendProps {
  /**
   * The types of all loaded entities, not only the shown ones, so that a hidden type keeps the
   * button that brings it back.
   */
  types: readonly string[];
  hidden: readonly string[];
  onChange: (hidden: string[]) => void;
}

/**
 * Holds no state: onChange gets the whole new list. With "tool" hidden, a click on "topic" gives
 * both, and a click on "tool" gives an empty list.
 */
function Legend({ types, hidden, onChange }: LegendProps) {
  return (
    <div role="group" aria-label="Types" className="flex flex-wrap border-t border-line px-2 py-1.5">
      {types.map((type) => {
        const isHidden = hidden.includes(type);
        return (
          <Button
            key={type}
            variant="quiet"
            size="sm"
            aria-pressed={!isHidden}
            title={`${isHidden ? 'Show' : 'Hide'} ${type}`}
            className={cn(isHidden && 'line-through')}
            onClick={() => onChange(isHidden ? hidden.filter((other) => other !== type) : [...hidden, type])}
          >
            <TypeDot type={type} className={cn(isHidden && 'opacity-25')} />
            {typeLabel(type)}
          </Button>
        );
      })}
    </div>
  );
}
