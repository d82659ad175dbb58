/*
 * Gives the proposal tests their data: a short notice, opportunity rows with their requirements,
 * and a parsed proposal request. The rows go straight into the database, so a test database must
 * be open before addOpportunity is called. The request touches no table, and its default
 * opportunity id names no row by itself.
 */
import { getDb, rfpOpportunities, rfpRequirements, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { ProposalRequestSchema, type ProposalRequest, type ProposalRequestInput } from './request.ts';

/**
 * The tests look for its words: the two sentences with shall and must, and the due date. Change
 * them together.
 */
export const NOTICE = `Clark County seeks a supplier of traffic cameras for forty intersections, with software that counts vehicles and detects incidents.
The contractor shall install and commission all cameras within six months of award.
The contractor must hold ISO 9001 certification.
Proposals are due on March 3, 2031 at 2:00 PM.`;

export function addOpportunity(
  fields: Partial<typeof rfpOpportunities.$inferInsert> = {},
  requirements: readonly { text: string; mandatory: boolean }[] = [],
): string {
  const id = generateId();
  const row = { workspaceId: 'default', createdAt: timestamp(), updatedAt: timestamp() };
  const db = getDb();
  // The generated id doubles as dedupKey, so two opportunities don't collide by default. The
  // fields come last and override any default.
  db.insert(rfpOpportunities)
    .values({ ...row, id, dedupKey: id, title: 'Traffic Cameras for Clark County', ...fields })
    .run();
  for (const [orderIdx, requirement] of requirements.entries()) {
    // The position in the list becomes orderIdx, from 0. The plain text serves as the key, so
    // equal texts get equal keys.
    db.insert(rfpRequirements)
      .values({
        ...row,
        ...requirement,
        id: generateId(),
        opportunityId: id,
        keyHash: requirement.text,
        orderIdx,
      })
      .run();
  }
  return id;
}

/** One that came by mail, with the notice in it. */
export const requestOf = (
  more: Partial<ProposalRequestInput> = {},
  inlineText: string | null = NOTICE,
): ProposalRequest =>
  ProposalRequestSchema.parse({
    requestId: 'request-1',
    workspaceId: 'default',
    agentId: 'penny',
    opportunityId: 'opportunity-1',
    origin: { kind: 'email' },
    instruction: 'Draft it.',
    solicitation: { title: 'Traffic Cameras', url: null, inlineText },
    ...more,
  });
