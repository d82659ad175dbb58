/*
 * Shows claims under a search box and a row of status chips, and exports the
 * predicate-and-statement markup that the entity detail uses too. Search text and status live in
 * ClaimsTab. matchingClaims turns them into sorted rows, and VirtualRows draws each one through
 * ClaimRowItem.
 */
import { useMemo, useState } from 'react';
import { Chip } from '#renderer/ui/Chip.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { percent, typeLabel, type Claim } from '../graph/entities.ts';
import { VirtualRows } from '../VirtualRows.tsx';
import { matchingClaims } from './matchingClaims.ts';

/**
 * Partial because archived has no entry: ClaimRowItem falls back to bg-ink-3 for a status that is
 * missing here.
 */
const STATUS_DOT: Partial<Record<Claim['status'], string>> = {
  active: 'bg-done',
  disputed: 'bg-failed',
  superseded: 'bg-running',
};

export function ClaimsTab({ claims }: { claims: readonly Claim[] }) {
  const [search, setSearch] = useState('');
  const [status, setStatus] = useState('active');
  // Recomputed when the claims array itself changes, so the caller should keep its identity stable
  // between renders. The hooks stand above the empty return because React needs the same hooks on
  // every render.
  const rows = useMemo(() => matchingClaims(claims, status, search), [claims, status, search]);
  // Tests the unfiltered list, so this text means that no claims came in at all, while "No
  // matching claims." means that the filter left nothing.
  if (claims.length === 0) {
    return (
      <p className="max-w-176 p-4 text-ui text-ink-2">
        Nothing extracted yet. A claim is a single fact Tavrin pulls from a document, chat, or piece of work —
        they land here automatically as you add knowledge and agents run, no action needed.
      </p>
    );
  }
  // The key of VirtualRows joins status and search, so a change of either mounts a new list and
  // drops whatever state the old one held.
  return (
    <>
      <div className="flex flex-wrap items-center gap-0.5 border-b border-line px-4 py-2">
        <SearchField
          label="Search claims…"
          size="sm"
          className="mr-2 w-56"
          value={search}
          onChange={setSearch}
        />
        {['active', 'disputed', 'archived', 'superseded', 'all'].map((value) => (
          <Chip key={value} on={status === value} onClick={() => setStatus(value)}>
            {typeLabel(value)}
          </Chip>
        ))}
      </div>
      {rows.length === 0 ? (
        <p className="p-4 text-ui text-ink-2">No matching claims.</p>
      ) : (
        <VirtualRows key={`${status} ${search}`} label="Claims" rows={rows} rowHeight={37}>
          {(claim) => <ClaimRowItem claim={claim} />}
        </VirtualRows>
      )}
    </>
  );
}

export function ClaimText({ claim }: { claim: Claim }) {
  return (
    <>
      <Pill className="font-mono font-normal">{claim.predicate}</Pill>
      <span className="min-w-0 flex-1 pt-px wrap-anywhere">{claim.statement}</span>
    </>
  );
}

function ClaimRowItem({ claim }: { claim: Claim }) {
  return (
    <div className="flex items-start gap-2.5 border-b border-line px-4 py-2 text-ui">
      <ClaimText claim={claim} />
      <span className="flex h-5 items-center gap-2 text-small text-ink-2">
        {claim.status !== 'active' && <span>{typeLabel(claim.status)}</span>}
        {percent(claim.confidence)}
        <span className={cn('size-2 rounded-full', STATUS_DOT[claim.status] ?? 'bg-ink-3')} />
      </span>
    </div>
  );
}
