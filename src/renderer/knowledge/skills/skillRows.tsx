import type { inferRouterOutputs } from '@trpc/server';
import { Check, Share2, ShieldAlert, Sparkles, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { AppRouter } from '#main/router/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { ListedSkill } from '../library/model.ts';

export type CatalogEntry = inferRouterOutputs<AppRouter>['skillCatalog']['list'][number];

const CATEGORY_COLORS: Partial<Record<string, string>> = {
  writing: 'var(--series-1)',
  analysis: 'var(--series-2)',
  coding: 'var(--series-3)',
  research: 'var(--series-4)',
  communication: 'var(--series-5)',
  data: 'var(--series-6)',
};

interface Selectable {
  isSelected: boolean;
  onSelect: () => void;
}

interface MySkillRowProps extends Selectable {
  skill: ListedSkill;
  onDelete: () => void;
  onShare: (() => void) | undefined;
}

export function MySkillRow({ skill, onDelete, onShare, ...selectable }: MySkillRowProps) {
  return (
    <Row
      {...selectable}
      actions={
        <>
          {onShare && <IconButton icon={Share2} label="Share…" onClick={onShare} />}
          <IconButton icon={Trash2} label={`Remove ${skill.name}`} onClick={onDelete} />
        </>
      }
    >
      <span className="flex items-center gap-1.5 font-medium">
        <span className="truncate">{skill.name}</span>
        {skill.sourceSkillId && (
          <Check role="img" aria-label="From the catalog" className="size-3.5! text-done-ink" />
        )}
      </span>
      {skill.description && <span className="truncate text-ui text-ink-2">{skill.description}</span>}
      <CategoryLine category={skill.category}>
        {skill.activationMode === 'always' && <span>· Always active</span>}
      </CategoryLine>
    </Row>
  );
}

export function CatalogRow({
  entry,
  isInstalling,
  ...selectable
}: Selectable & { entry: CatalogEntry; isInstalling: boolean }) {
  return (
    <Row {...selectable}>
      <span className="flex flex-wrap items-center gap-x-1.5 font-medium">
        <span className="truncate">{entry.name}</span>
        {isInstalling && <Spinner label="Installing" className="size-3.5" />}
        {entry.installed && (
          <Pill>
            <Check /> Installed
          </Pill>
        )}
        <TierBadge tier={entry.tier} hasScripts={entry.hasScripts} />
      </span>
      <span className="line-clamp-2 text-ui text-ink-2">{entry.description}</span>
      <CategoryLine category={entry.category}>· {entry.publisher}</CategoryLine>
    </Row>
  );
}

export function TierBadge({ tier, hasScripts }: Pick<CatalogEntry, 'tier' | 'hasScripts'>) {
  if (tier === 'native') return null;
  if (tier === 'unsupported')
    return (
      <Pill>
        <ShieldAlert /> Unsupported
      </Pill>
    );
  return (
    hasScripts && (
      <Pill tone="needs">
        <ShieldAlert /> Scripts
      </Pill>
    )
  );
}

function CategoryLine({ category, children }: { category: string; children: ReactNode }) {
  return (
    <span className="flex items-center gap-1.5 text-small text-ink-2">
      <span
        className="size-2 rounded-full"
        style={{ background: CATEGORY_COLORS[category] ?? 'var(--series-other)' }}
      />
      <span>
        <span className="capitalize">{category}</span> {children}
      </span>
    </span>
  );
}

function Row({
  isSelected,
  onSelect,
  actions,
  children,
}: Selectable & { actions?: ReactNode; children: ReactNode }) {
  return (
    <li
      className={cn(
        'group flex items-center border-b border-l-2 border-b-line',
        isSelected ? 'border-l-accent-ink bg-selected' : 'border-l-transparent hover:bg-hover',
      )}
    >
      <button
        type="button"
        aria-current={isSelected || undefined}
        onClick={onSelect}
        className="flex min-w-0 flex-1 gap-3 py-2.5 pr-3 pl-3.5 text-left -outline-offset-2"
      >
        <span className="grid size-8 shrink-0 place-items-center rounded-2 bg-well text-ink-2">
          <Sparkles />
        </span>
        <span className="grid min-w-0 flex-1 grid-cols-1 gap-0.5">{children}</span>
      </button>
      {actions && (
        <span className="flex pr-2 opacity-0 group-hover:opacity-100 group-has-focus-visible:opacity-100">
          {actions}
        </span>
      )}
    </li>
  );
}
