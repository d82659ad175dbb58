/** All that a proposal may state of the company. */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, programRoomRequests as requests } from '#main/db/index.ts';
import {
  confirmedByCategory,
  listOrganizationFactCandidates,
  listOrganizationFacts,
  listStateCandidates,
} from '#main/knowledge/index.ts';
import { getRoomSession } from '#main/rooms/definitions/index.ts';
import { RFP_CONTEXT_CONTRACT, substrateTypesFor } from '#shared/knowledge/index.ts';
import { oneLine } from '#shared/oneLine.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { MAX_COMPANY_MATERIAL_CHARS } from '../request.ts';

const MAX_MESSAGES = 200;

/**
 * What the owner has typed of the company in the room and not confirmed yet, in just these words: a model has only
 * picked them out.
 */
function saidByOwner(workspaceId: string, order: string): string[] {
  const { roomId } = getRoomSession(workspaceId, RFP_PROGRAM_ID);
  const isOwners = and(eq(requests.roomId, roomId), eq(requests.requesterKind, 'local_user'));
  const said = getDb()
    .select({ text: requests.objective })
    .from(requests)
    .where(isOwners)
    .orderBy(desc(requests.acceptedAt))
    .limit(MAX_MESSAGES)
    .all()
    .map(({ text }) => oneLine(text));
  const told = [
    ...listOrganizationFactCandidates(workspaceId).map(({ label, quote }) => ({ about: label, quote })),
    ...listStateCandidates(workspaceId)
      .filter(({ type }) => type !== 'bid_policy')
      .map(({ type, summary }) => ({ about: categoryOf(type), quote: /“(.+)”/s.exec(summary ?? '')?.[1] })),
  ];
  return told.flatMap(({ about, quote: quoted }) => {
    const quote = oneLine(quoted ?? '');
    const isTold = oneLine(order).includes(quote);
    return !isTold && said.some((text) => text.includes(quote))
      ? `${about}, in the owner's words: ${quote}`
      : [];
  });
}

/** A quote alone does not say whether a name is a customer or a colleague. */
const categoryOf = (type: string): string =>
  RFP_CONTEXT_CONTRACT.requirements.find((category) =>
    substrateTypesFor(category).some((known) => known === type),
  )?.label ?? 'The company';

/**
 * What the owner has vouched for, less the bid preferences, which are not for the buyer's eyes. What the order for the
 * draft says stands beside it, and is not repeated.
 */
export function companyMaterialOf(workspaceId: string, order = ''): string {
  const categories = RFP_CONTEXT_CONTRACT.requirements.filter(({ key }) => key !== 'bid_preferences');
  const confirmed = confirmedByCategory(
    workspaceId,
    categories.map(({ key }) => key),
  );
  const lines = [
    ...saidByOwner(workspaceId, order),
    ...listOrganizationFacts(workspaceId).map(({ factKey, value }) => `${factKey}: ${value}`),
    ...categories.flatMap(({ key, label }) =>
      (confirmed.get(key) ?? []).map(({ name, note }) => `${label}: ${name}${note ? ` — ${note}` : ''}`),
    ),
  ];
  return lines.join('\n').slice(0, MAX_COMPANY_MATERIAL_CHARS);
}
