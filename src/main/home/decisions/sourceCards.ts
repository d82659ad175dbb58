/** What a search has found, and rooms that cannot read what they work from. */
import { and, eq, isNotNull, ne, or } from 'drizzle-orm';
import { connections, getDb, programSourceBindings as bindings } from '#main/db/index.ts';
import { landingPlaybooks, latestRfpScanReport, rfpSourceHealth } from '#main/programs/rfp/index.ts';
import { listHeldWork } from '#main/lib/index.ts';
import { listRoomRows, localProgramDefinition } from '#main/rooms/definitions/index.ts';
import { rankFor, type DecisionCard } from '#shared/feed/index.ts';
import { RFP_PROGRAM_ID, roomBackgroundPolicySchema } from '#shared/rooms/index.ts';

const CONNECTIONS_HREF = '/settings?section=connections';
const RFP_HREF = '/programs/rfp';

/**
 * What the finders below return. `cardOf` adds the fields that are the same for all of them.
 */
interface Told {
  kind: 'scan_result' | 'source_blocked' | 'source_degraded';
  /** Of this very problem, so that a later one has a card of its own. */
  key: string;
  programId: string;
  title: string;
  statusChip: string;
  what?: string | null | undefined;
  label: string;
  href: string;
  since?: string;
}

/**
 * `key`, `label`, `href` and `since` are taken out first, so that the spread does not copy `key`,
 * `label` or `since` onto the card.
 */
function cardOf({ key, label, href, since, what, ...told }: Told, now: number): DecisionCard {
  // Without `since` the age is 0, and a time in the future also gives 0. Only the search cards
  // pass one; the other finders' cards have age 0 on every read.
  const ageMs = Math.max(now - Date.parse(since ?? new Date(now).toISOString()), 0);
  const { kind, programId } = told;
  return {
    ...told,
    id: `${kind}:${key}`,
    decisionKey: `${kind}:${key}`,
    source: { type: 'program', id: programId },
    lifecycle: kind === 'source_blocked' ? 'blocked' : 'awaiting_review',
    meta: null,
    what: what ?? null,
    agentName: null,
    agentAvatar: null,
    actions: [{ id: 'open', label, tone: 'primary', resolves: { via: 'navigate', href } }],
    priority: null,
    href,
    rank: rankFor({ blocking: kind === 'source_blocked', ageMs }, now),
    ageMs,
    teammate: null,
  };
}

/** The newest search for bids: what it found, else what kept it from looking everywhere. */
export function scanCards(workspaceId: string, since: string, now: number): DecisionCard[] {
  const report = latestRfpScanReport(workspaceId);
  // The times are compared as text, so `since` must have the same format as `finishedAt`. One that
  // finished exactly at `since` still counts.
  if (!report?.finishedAt || report.finishedAt < since || report.lifecycle === 'cancelled') return [];
  const { scanId, headline: title, outcome, coverageNote: what, finishedAt } = report;
  const ofScan = { key: scanId, programId: RFP_PROGRAM_ID, title, what, since: finishedAt };
  // Finds win over gaps: a search with matches and a coverage note gets the result card, with the
  // note as its text.
  if (outcome === 'matches' || outcome === 'review_needed') {
    const seen = { label: 'See the results', href: RFP_HREF };
    return [cardOf({ ...ofScan, ...seen, kind: 'scan_result', statusChip: 'Search done' }, now)];
  }
  // Any other outcome is silent unless it has a coverage note. `incomplete` and `unavailable` get
  // a card even without one.
  if (outcome !== 'incomplete' && outcome !== 'unavailable' && !what) return [];
  const open = { label: 'See what was missed', href: RFP_HREF };
  return [cardOf({ ...ofScan, ...open, kind: 'source_degraded', statusChip: 'Search incomplete' }, now)];
}

export function sourceCards(workspaceId: string, now: number): DecisionCard[] {
  return [...bidSources(workspaceId), ...roomAccounts(workspaceId), ...stoppedChecks(workspaceId)].map(
    (told) => cardOf(told, now),
  );
}

function bidSources(workspaceId: string): Told[] {
  // Without a landing playbook there is no search that blocked sources could hold up.
  if (landingPlaybooks(workspaceId).length === 0) return [];
  const { searchable, blockedReason } = rfpSourceHealth(workspaceId);
  if (searchable) return [];
  const fixes = {
    signed_out: { what: 'Sign in, or add your own keys.', label: 'Sign in', href: '/settings' },
    status_unreachable: {
      what: "Tavrin couldn't check whether your account includes them. Check again in the room.",
      label: 'Open the room',
      href: RFP_HREF,
    },
  };
  const keys = {
    what: 'Add a key for one of them, and the search can go on.',
    label: 'Add keys',
    href: CONNECTIONS_HREF,
  };
  // Every other reason, and none at all, falls back to adding keys.
  const fix =
    blockedReason === 'signed_out' || blockedReason === 'status_unreachable' ? fixes[blockedReason] : keys;
  // The reason is part of the key. When `signed_out` turns into `status_unreachable`, the card has
  // a new id, and a decision noted under the old key does not match it.
  return [
    {
      kind: 'source_blocked',
      key: `${RFP_PROGRAM_ID}:${blockedReason ?? 'unknown'}`,
      programId: RFP_PROGRAM_ID,
      title: 'No bid source can be searched',
      statusChip: 'Blocked',
      ...fix,
    },
  ];
}

/** Accounts that a room has read from, and that are signed out or switched off by now. */
const roomAccounts = (workspaceId: string): Told[] => {
  // Read once for all rows, as the filter below asks for each account.
  const held = listHeldWork(workspaceId);
  const isHeldFor = (connectionId: string) =>
    held.some(({ cause, causeId }) => cause === 'connection' && causeId === connectionId);
  // An account marked `connected` is still reported if it is revoked, while one that is
  // `connecting` is left out even then. A binding that was never verified does not count, since
  // the room has not read from it yet.
  return (
    getDb()
      .select({ programId: bindings.programId, connectionId: connections.id, account: connections.name })
      .from(bindings)
      .innerJoin(connections, eq(connections.id, bindings.connectionId))
      .where(
        and(
          eq(bindings.workspaceId, workspaceId),
          isNotNull(bindings.verifiedAt),
          // One that is starting up is no news.
          ne(connections.status, 'connecting'),
          or(ne(connections.status, 'connected'), eq(connections.revoked, 1)),
        ),
      )
      .all()
      // Work that waits for the account has a card that names the room too.
      .filter(({ connectionId }) => !isHeldFor(connectionId))
      .flatMap(({ programId, connectionId, account }): Told[] => {
        const program = localProgramDefinition(workspaceId, programId);
        if (!program) return [];
        // Keyed by room and account, so an account that serves two rooms gives two cards.
        return [
          {
            kind: 'source_blocked',
            key: `${programId}:${connectionId}`,
            programId,
            title: `${program.name} can't reach ${account}`,
            statusChip: 'Disconnected',
            what: 'Connect the account again, and the room goes on where it stopped.',
            label: 'Reconnect',
            href: CONNECTIONS_HREF,
          },
        ];
      })
  );
};

/** Checks that the room has stopped by itself. What the owner switched off has no reason noted. */
const stoppedChecks = (workspaceId: string): Told[] =>
  listRoomRows(workspaceId).flatMap(({ programId, backgroundJson }): Told[] => {
    // `data` is undefined when the stored policy does not parse, so such a room is skipped and the
    // others still get their cards.
    const policy = roomBackgroundPolicySchema.safeParse(backgroundJson).data;
    // The definition is looked up only where a reason is noted; without one `program` stays
    // undefined and the room gives no card.
    const program = policy?.holdReason ? localProgramDefinition(workspaceId, programId) : undefined;
    if (!policy || !program) return [];
    // The policy's revision is in the key, so a stop under a later revision gets a card of its
    // own.
    return [
      {
        kind: 'source_degraded',
        key: `${programId}:${policy.revision}`,
        programId,
        title: `${program.name} has stopped its checks`,
        statusChip: 'Checks stopped',
        what: policy.holdReason,
        label: 'Open the schedule',
        href: `${program.route}?panel=direvi`,
      },
    ];
  });
