import { BookOpen, RefreshCw } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { countOf } from '#shared/countOf.ts';
import { countEntities, typeLabel } from '../graph/entities.ts';
import { TypeDot } from '../graph/TypeBadge.tsx';
import { useBuildGraph } from '../graph/useBuildGraph.ts';
import { VirtualRows } from '../VirtualRows.tsx';
import { WikiBody } from './WikiBody.tsx';
import { EntityPage, TopicHeader, TopicIcon } from './WikiPage.tsx';
import { ENTITY_FILTERS, entityFinder, listPages, TOPIC_FILTERS, type WikiItem } from './wikiPages.ts';

export function KnowledgeWikiView({ workspaceId }: { workspaceId: string }) {
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState('all');
  // The open page stands in the address, so that the way back undoes a followed link.
  const [params, setParams] = useSearchParams();
  const entities = api.knowledge.listEntities.useQuery({ workspaceId }, { staleTime: 0 });
  const projections = api.knowledge.listProjections.useQuery({ workspaceId }, { staleTime: 0 });
  const build = useBuildGraph(
    (built) =>
      `Graph rebuilt — ${countEntities(built.entitiesCreated)}, ${countOf(built.wikiPagesCreated, 'wiki page')}`,
  );
  const items = useMemo(
    () => listPages(entities.data ?? [], projections.data ?? [], search, filter),
    [entities.data, projections.data, search, filter],
  );
  const findEntity = useMemo(() => entityFinder(entities.data ?? []), [entities.data]);

  const failed = [entities, projections].find((query) => query.isError && !query.data);
  if (failed) return <ErrorState text={failed.error?.message} onRetry={() => void failed.refetch()} />;
  if (!entities.data || !projections.data) return <LoadingRows />;

  const entity = entities.data.find(({ id }) => id === params.get('entity'));
  const topic = projections.data.find(({ id }) => id === params.get('topic'));
  const openId = entity ? `entity:${entity.id}` : `topic:${topic?.id}`;
  const open = (kind: WikiItem['kind'], id = '') => setParams({ view: 'wiki', [kind]: id });
  const renderBody = (body: string) => (
    <WikiBody
      body={body}
      hasPage={(name) => findEntity(name) !== undefined}
      onNavigate={(name) => open('entity', findEntity(name)?.id)}
    />
  );

  return (
    <>
      <div className="flex shrink-0 items-start gap-2 border-b border-line p-2">
        <div role="group" aria-label="Kind of page" className="flex flex-1 flex-wrap gap-0.5">
          {['all', ...ENTITY_FILTERS, ...TOPIC_FILTERS].map((value) => (
            <Chip key={value} on={filter === value} onClick={() => setFilter(value)}>
              {typeLabel(value)}
            </Chip>
          ))}
        </div>
        <Button
          variant="quiet"
          size="sm"
          pending={build.isPending}
          onClick={() => build.mutate({ workspaceId })}
        >
          {!build.isPending && <RefreshCw />} Rebuild graph
        </Button>
      </div>
      <div className="flex min-h-0 flex-1">
        <div className="flex w-[34%] max-w-78 shrink-0 flex-col border-r border-line">
          <SearchField label="Search pages…" size="sm" className="m-2" value={search} onChange={setSearch} />
          {items.length === 0 ? (
            <p className="px-4 py-2 text-ui text-ink-2">
              {search.trim() || filter !== 'all' ? 'No matching pages.' : 'No pages yet.'}
            </p>
          ) : (
            <VirtualRows label="Pages" rows={items} rowHeight={32}>
              {(item) => (
                <PageRow
                  item={item}
                  isOpen={item.id === openId}
                  onOpen={() => open(item.kind, item.kind === 'entity' ? item.entity.id : item.projection.id)}
                />
              )}
            </VirtualRows>
          )}
        </div>
        {entity || topic ? (
          <article
            key={openId}
            tabIndex={0}
            className="min-w-0 flex-1 overflow-y-auto px-6 py-5 -outline-offset-2 *:max-w-176"
          >
            {entity && <EntityPage entity={entity} renderBody={renderBody} />}
            {!entity && topic && (
              <>
                <TopicHeader topic={topic} />
                {renderBody(topic.body)}
              </>
            )}
          </article>
        ) : (
          <div className="m-auto">
            <h2 className="sr-only">Wiki</h2>
            <EmptyState
              icon={BookOpen}
              title="Choose a page"
              text="Tavrin keeps a page on each person, customer and project that it finds in your docs and chats."
            />
          </div>
        )}
      </div>
    </>
  );
}

function PageRow({ item, isOpen, onOpen }: { item: WikiItem; isOpen: boolean; onOpen: () => void }) {
  return (
    <button
      type="button"
      aria-current={isOpen || undefined}
      onClick={onOpen}
      className={cn(
        'flex h-8 w-full items-center gap-2 px-4 text-left text-ui -outline-offset-2',
        isOpen ? 'bg-selected font-semibold' : 'hover:bg-hover',
      )}
    >
      {item.kind === 'entity' ? (
        <TypeDot type={item.entity.type} className="mx-0.75" />
      ) : (
        <TopicIcon topic={item.projection} />
      )}
      <span className="flex-1 truncate">
        {item.kind === 'entity' ? item.entity.canonicalName : item.projection.title}
      </span>
      <span className="text-small font-normal text-ink-3">
        {item.kind === 'entity' ? typeLabel(item.entity.type) : 'Topic'}
      </span>
    </button>
  );
}
