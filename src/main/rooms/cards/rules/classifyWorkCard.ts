/*
 * Decides whether a card or blocker concerns the work or a gap in the room itself, such as a lost
 * connection, a missing tool or an absent teammate. A blocker is judged by its kind alone; without
 * one, the card's questions decide, and then the kind of job. Each gap gets a key made of its
 * reason and subject, so the same gap yields the same key when it comes up again. Everything here
 * is computed from the given facts, without reading or storing anything.
 */
import type {
  AppVerdict,
  CardQuestion,
  RoomResolutionBlocker,
  WorkCardVerdict,
} from '#shared/rooms/cardParts.ts';
import { plainCardTitle, questionKeys } from '#shared/rooms/cardTwinKey.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';

export interface VerdictConnection {
  id: string;
  name: string;
  integrationId: string | null;
  /** "disconnected" for a revoked one. */
  status: string;
  inRoom: boolean;
}

export type ClassifiedCard = Pick<RoomResult, 'workType' | 'title' | 'missing'>;

export interface WorkCardFacts {
  /** With the application's own choices on its questions. */
  card?: ClassifiedCard;
  blocker?: RoomResolutionBlocker;
  boundCard?: { id: string; title: string };
  jobKind?: string | null;
  /** The room's own first. */
  connections: readonly VerdictConnection[];
}

export const NOT_ABOUT_THE_APP: WorkCardVerdict = { aboutTheApp: false };

/** Whether what the owner is asked is a gap in the room itself, and not work. */
export function classifyWorkCard(facts: WorkCardFacts): WorkCardVerdict {
  const { card, blocker } = facts;
  // A blocker settles the verdict, even when a card is given too.
  if (blocker) return blockerVerdict(blocker, facts);
  if (!card || card.workType === 'draft' || card.workType === 'expense_candidate') return NOT_ABOUT_THE_APP;

  // `every` holds for an empty list, so a card without questions has to be ruled out first.
  if (card.missing.length > 0 && card.missing.every(appQuestion)) {
    // Sorted by id so that the order of the questions does not change the key: of quickbooks and
    // atlassian, atlassian is taken either way.
    const [service] = card.missing
      .flatMap(({ options = [] }) => options)
      .flatMap(({ ref }) => (ref?.kind === 'connect_integration' ? [ref] : []))
      .toSorted(
        (a, b) => Number(a.integrationId > b.integrationId) - Number(a.integrationId < b.integrationId),
      );
    return service
      ? connectionVerdict(service.integrationId, service.name, facts.connections)
      : problem('missing_teammate', questionKeys(card.missing), card.title);
  }
  return facts.jobKind === 'stewardship'
    ? problem('health_check', plainCardTitle(card.title) || 'room', card.title)
    : NOT_ABOUT_THE_APP;
}

/**
 * At least half of the choices are the application's own: one that says "Not now" changes nothing, while
 * "Check, cash or PayPal?" stays a question about the work.
 */
function appQuestion({ options = [] }: CardQuestion): boolean {
  const own = options.filter(
    ({ ref }) => ref?.kind === 'connect_integration' || ref?.kind === 'room_teammate',
  );
  // One connect choice beside "Not now" passes with 2 >= 2, one among three fails with 2 >= 3. A
  // question without choices would pass with 0 >= 0, hence the first test.
  return own.length > 0 && own.length * 2 >= options.length;
}

function blockerVerdict(
  blocker: RoomResolutionBlocker,
  { boundCard, connections }: WorkCardFacts,
): WorkCardVerdict {
  const tool = blocker.toolName?.trim();
  switch (blocker.kind) {
    case 'owner_input':
    case 'unconfirmed_external_write':
      return NOT_ABOUT_THE_APP;
    case 'connection':
      return connectionVerdict(undefined, tool || 'a connected service', connections, blocker.connectionId);
    case 'capability':
      return problem('missing_tool', tool || 'unknown', tool || 'a tool this room needs');
    case 'transient_read':
    case 'implementation':
      return tool
        ? problem('tool_error', tool, tool)
        : problem('blocked_run', boundCard?.id ?? 'room', boundCard?.title || 'a card');
  }
}

function connectionVerdict(
  givenIntegrationId: string | undefined,
  fallbackSubject: string,
  connections: readonly VerdictConnection[],
  connectionId?: string,
): AppVerdict {
  // Given an id, the first connection that fits it is taken, and the room's own stand first.
  // Without one, the first connection in the room that is not connected is assumed to be the
  // cause.
  const named = connections.find((connection) =>
    connectionId || givenIntegrationId
      ? connection.id === connectionId || connection.integrationId === givenIntegrationId
      : connection.inRoom && connection.status !== 'connected',
  );
  // The key prefers the integration to the single connection: a QuickBooks connection that needs a
  // new sign-in gives "auth:quickbooks".
  const integrationId = givenIntegrationId ?? named?.integrationId;
  return {
    ...problem(
      named?.status === 'needs_reauth' ? 'auth' : 'connection',
      integrationId ?? named?.id ?? connectionId ?? fallbackSubject,
      named?.name ?? fallbackSubject,
    ),
    ...(integrationId && { integrationId }),
  };
}

const problem = (reason: AppVerdict['reason'], subjectKey: string, subject: string): AppVerdict => ({
  aboutTheApp: true,
  reason,
  problemKey: `${reason}:${subjectKey}`,
  subject,
});
