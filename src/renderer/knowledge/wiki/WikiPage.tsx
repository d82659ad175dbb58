import {
  Bookmark,
  Briefcase,
  Heart,
  Sparkles,
  Target,
  Users,
  Workflow,
  Wrench,
  type LucideIcon,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { computeTier } from '#shared/knowledge/authority.ts';
import type { Entity, Projection } from '../graph/entities.ts';
import { TypeBadge } from '../graph/TypeBadge.tsx';

const TIER_LABEL = { draft: 'Draft', reinforced: 'Reinforced', affirmed: 'Affirmed' };
const TIER_TOOLTIP = {
  draft: 'Mentioned once so far',
  reinforced: 'Mentioned more than once',
  affirmed: 'You have confirmed this',
};
const TIER_BADGE_CLASS = {
  draft: 'border border-line-2 bg-transparent',
  reinforced: 'bg-running-tint text-running-ink',
  affirmed: 'bg-done-tint text-done-ink',
};

const TOPIC_ICONS: Partial<Record<string, LucideIcon>> = {
  preferences: Heart,
  business: Briefcase,
  technical: Wrench,
  workflows: Workflow,
  people: Users,
  priorities: Target,
};

export function TopicIcon({ topic }: { topic: Projection }) {
  const Icon = TOPIC_ICONS[topic.key] ?? Bookmark;
  return <Icon className="text-ink-3" />;
}

export function TopicHeader({ topic }: { topic: Projection }) {
  return (
    <header className="mb-4 grid gap-2">
      <h2 className="flex items-center gap-2 text-head">
        <TopicIcon topic={topic} /> {topic.title}
      </h2>
      <p className="flex items-center gap-2 text-small text-ink-2">
        <Pill>topic</Pill> Distilled from memory
      </p>
    </header>
  );
}

function EntityHeader({ entity }: { entity: Entity }) {
  const tier = computeTier(entity);
  return (
    <header className="mb-4 grid gap-2">
      <h2 className="text-head wrap-anywhere">{entity.canonicalName}</h2>
      <p className="flex gap-2">
        <TypeBadge type={entity.type} />
        <Pill title={TIER_TOOLTIP[tier]} className={TIER_BADGE_CLASS[tier]}>
          {TIER_LABEL[tier]}
        </Pill>
      </p>
    </header>
  );
}

export function EntityPage({
  entity,
  renderBody,
}: {
  entity: Entity;
  renderBody: (body: string) => ReactNode;
}) {
  const ofEntity = { workspaceId: entity.workspaceId, entityId: entity.id };
  const { knowledge } = api.useUtils();
  const page = api.knowledge.getWikiPage.useQuery(ofEntity, { staleTime: 0 });
  const generation = api.knowledge.generateWikiPage.useMutation({
    onError: toastError,
    onSuccess: async ({ projectionId }) => {
      await Promise.all([
        knowledge.getWikiPage.invalidate(ofEntity),
        knowledge.listProjections.invalidate(),
        knowledge.listEntities.invalidate(),
      ]);
      if (projectionId) toast.success('Wiki page generated');
      else toast.info('No wiki page produced — check that an AI model is configured');
    },
  });
  const generating = (enrich: boolean) => ({
    pending: generation.isPending && generation.variables.enrich === enrich,
    disabled: generation.isPending && generation.variables.enrich !== enrich,
    onClick: () => generation.mutate({ ...ofEntity, enrich }),
  });

  return (
    <>
      <EntityHeader entity={entity} />
      {page.isPending && <LoadingRows className="-mx-4" />}
      {page.isError && <ErrorState text={page.error.message} onRetry={() => void page.refetch()} />}
      {page.isSuccess && (
        <>
          {page.data ? (
            renderBody(page.data.body)
          ) : (
            <>
              {entity.summary && <p className="mb-2">{entity.summary}</p>}
              <p className="text-ui text-ink-2">No page yet. Tavrin can make one from what it knows.</p>
            </>
          )}
          <div className="mt-6 flex flex-wrap gap-2">
            <Button size="sm" {...generating(true)}>
              <Sparkles /> {page.data ? 'Rewrite with AI' : 'Write with AI'}
            </Button>
            {!page.data && (
              <Button size="sm" {...generating(false)}>
                List the known facts
              </Button>
            )}
          </div>
        </>
      )}
    </>
  );
}
