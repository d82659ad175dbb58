/*
 * Shows entities as a two-column grid of cards with a type filter, and the chosen entity with its
 * claims below. EntitiesTab holds the chosen type and the selected id. It cuts the filtered list
 * into pairs, because VirtualRows draws one row at a time. The claims are grouped by entity once,
 * and that map gives both the count on a card and the list in the detail.
 */
import { useMemo, useState } from 'react';
import { Chip } from '#renderer/ui/Chip.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { countOf } from '#shared/countOf.ts';
import {
  claimsBySubject,
  percent,
  typeColor,
  typeLabel,
  typesAmong,
  type Claim,
  type Entity,
} from '../graph/entities.ts';
import { TypeBadge, TypeDot } from '../graph/TypeBadge.tsx';
import { VirtualRows } from '../VirtualRows.tsx';
import { ClaimText } from './ClaimsTab.tsx';

export function EntitiesTab({ entities, claims }: { entities: readonly Entity[]; claims: readonly Claim[] }) {
  // Null stands for all types.
  const [type, setType] = useState<string | null>(null);
  const [selectedId, setSelectedId] = useState<string | null>(null);
  // Looked up by entity id. An entity without claims has no entry, which is why the reads below
  // fall back to 0 or an empty list.
  const claimsOf = useMemo(() => claimsBySubject(claims), [claims]);
  if (entities.length === 0) {
    return (
      <p className="p-4 text-ui text-ink-2">
        No entities yet. Enable <code className="font-mono">knowledge.dualWrite</code> to start extracting
        knowledge.
      </p>
    );
  }

  const listed = entities.filter((entity) => type === null || entity.type === type);
  // Each even index starts a row and odd ones add nothing. Five entities give rows from indexes 0,
  // 2 and 4 with two, two and one cards, as slice stops at the end of the list. The id of the
  // first card names the row.
  const pairs = listed.flatMap(({ id }, index) =>
    index % 2 ? [] : [{ id, pair: listed.slice(index, index + 2) }],
  );
  // Searched in all entities, not in the filtered ones, so the detail stays open when a type chip
  // hides its card. If a refetch no longer holds the id, this is undefined and the detail closes.
  const selected = entities.find(({ id }) => id === selectedId);
  // A click on the selected card clears the selection. The list is keyed by type, so a new filter
  // mounts it afresh.
  return (
    <>
      <div role="group" aria-label="Type" className="flex flex-wrap gap-0.5 px-4 py-2">
        <Chip on={type === null} onClick={() => setType(null)}>
          All
        </Chip>
        {typesAmong(entities).map((value) => (
          <Chip key={value} on={type === value} onClick={() => setType(value)}>
            <TypeDot type={value} /> {typeLabel(value)}
          </Chip>
        ))}
      </div>
      <VirtualRows key={type} label="Entities" rows={pairs} rowHeight={110}>
        {({ pair }) => (
          <div className="grid grid-cols-2 gap-2 px-4 pb-2">
            {pair.map((entity) => (
              <EntityCard
                key={entity.id}
                entity={entity}
                claimCount={claimsOf.get(entity.id)?.length ?? 0}
                isSelected={entity === selected}
                onClick={() => setSelectedId(entity === selected ? null : entity.id)}
              />
            ))}
          </div>
        )}
      </VirtualRows>
      {selected && (
        <EntityDetail key={selected.id} entity={selected} claims={claimsOf.get(selected.id) ?? []} />
      )}
    </>
  );
}

interface EntityCardProps {
  entity: Entity;
  claimCount: number;
  isSelected: boolean;
  onClick: () => void;
}

/**
 * The name is cut to one line and the summary to two, which bounds the card's height: VirtualRows
 * is told 110 pixels for a row. The result of percent is used as a CSS width here, so it must stay
 * a valid CSS length as well as readable text.
 */
function EntityCard({ entity, claimCount, isSelected, onClick }: EntityCardProps) {
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onClick}
      className={cn(
        'flex flex-col gap-1.5 rounded-2 border p-3 text-left -outline-offset-2 *:w-full',
        isSelected ? 'border-accent-ink bg-accent-tint' : 'border-transparent bg-well hover:bg-hover',
      )}
    >
      <span className="flex items-center justify-between text-small text-ink-2">
        <TypeBadge type={entity.type} />
        {claimCount > 0 && countOf(claimCount, 'claim')}
      </span>
      <span className="truncate font-semibold">{entity.canonicalName}</span>
      <span className="h-0.5 bg-line">
        <span
          className="block h-full"
          style={{ width: percent(entity.confidence), background: typeColor(entity.type) }}
        />
      </span>
      {entity.summary && <span className="line-clamp-2 text-ui text-ink-2">{entity.summary}</span>}
    </button>
  );
}

/**
 * Keyed by entity id where it is used, so another selection builds a new section that starts
 * scrolled to the top. The tabIndex lets the keyboard reach this scrolling area, which takes at
 * most 45% of the height.
 */
function EntityDetail({ entity, claims }: { entity: Entity; claims: readonly Claim[] }) {
  return (
    <section
      aria-label={entity.canonicalName}
      tabIndex={0}
      className="grid max-h-[45%] shrink-0 gap-2 overflow-y-auto border-t border-line-2 p-4 text-ui -outline-offset-2"
    >
      <div className="flex items-center gap-2">
        <TypeDot type={entity.type} />
        <h2 className="flex-1 text-title">{entity.canonicalName}</h2>
        <span className="text-small text-ink-2">{percent(entity.confidence)} confidence</span>
      </div>
      {entity.summary && <p className="text-ink-2">{entity.summary}</p>}
      {claims.length > 0 && <h3 className="font-semibold">Claims ({claims.length})</h3>}
      {claims.map((claim) => (
        <p key={claim.id} className="flex gap-2.5">
          <ClaimText claim={claim} />
        </p>
      ))}
    </section>
  );
}
