/** What only the room that looks for bids sets up: the company's facts, its profile and its scans. */
import { and, desc, eq, ne } from 'drizzle-orm';
import { getDb, knowledgeDocs, markSetupStep, readInstalledMap } from '#main/db/index.ts';
import {
  captureConfirmedCompanyFacts,
  captureRoomMessageFacts,
  confirmProposedFact,
  confirmStateEntity,
  getSetupState,
  getUserProfile,
  listOrganizationFactCandidates,
  listStateCandidates,
  MAX_DOCS_PER_RUN,
  saveOrganizationFact,
  startResearch,
  upsertUserProfile,
  writeProductProfileSections,
} from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findPackScheduledPlaybook, setPackSchedule } from '#main/packs/index.ts';
import { RFP_PACK_IDS } from '#shared/packs/index.ts';
import { MAX_SETUP_PROFILE_CHARS, rfpCompanyFacts, type RoomSetupCompany } from '#shared/rooms/index.ts';
import { programSearch } from '../../definitions/programModules.ts';
import { createRoomSetupItem, resolveItem, roomItem, type SetupTurn } from './items.ts';

/**
 * Turns what is learned about a bidding company into saved facts, profile text, answered setup
 * steps and scans. Facts come in by two routes. Those on an accepted settings card go through
 * applyRfpRoomSetup and are captured as confirmed, while those found in documents or in a message
 * wait as candidates until the owner confirms a facts card. A facts card holds no candidates
 * itself: they are looked up by workspace whenever it is shown or confirmed, so two open cards
 * list the same ones. Both routes can write the profile text, which the first scan falls back on.
 */
const log = createLogger('room-setup');

const MAX_TITLE_CHARS = 200;
const NO_FACTS_CARD = 'This facts card is no longer available.';

/**
 * Marks a setup step only for a field that the card fills in. An empty certifications list leaves
 * its step unmarked, while the list ["none"] has length 1 and so counts as an answer.
 */
function saveCompany(workspaceId: string, company: RoomSetupCompany): void {
  const facts = rfpCompanyFacts(company);
  if (facts.length > 0) captureConfirmedCompanyFacts(workspaceId, facts);
  for (const { label, value } of company.otherFacts ?? [])
    saveOrganizationFact(workspaceId, label, value, label);
  if (company.products) {
    upsertUserProfile({ workspaceId, profileText: company.products });
    markSetupStep(workspaceId, 'hero', 'answered', 'rfp');
  }
  if (company.certifications?.length) markSetupStep(workspaceId, 'certifications', 'answered');
  if (company.dealBands?.length) markSetupStep(workspaceId, 'deal_band', 'answered');
  if (company.geography) markSetupStep(workspaceId, 'geography_runway', 'answered');
}

/** One schedule searches for all: the other packs bring what they search, and no schedule of their own. */
function turnOnMorningScan(workspaceId: string, packIds: readonly string[]): void {
  for (const packId of packIds.filter((id) => findPackScheduledPlaybook(workspaceId, id))) {
    // The try stands inside the loop, so a pack that fails is logged and the packs after it still
    // get their turn.
    try {
      setPackSchedule(workspaceId, packId, true);
    } catch (err) {
      log.warn({ err, packId }, 'The morning scan of a pack could not be turned on');
    }
  }
  // Reached whatever became of the loop, so the step counts as answered even when no pack had a
  // schedule to turn on.
  markSetupStep(workspaceId, 'digest', 'answered');
}

async function startFirstScan(workspaceId: string, products: string) {
  try {
    // The await has to stay: without it a rejected start would leave the function past the catch,
    // and the caller would get an exception instead of an error text.
    return await programSearch().start(workspaceId, products);
  } catch (err) {
    return { runIds: [], error: err instanceof Error ? err.message : String(err) };
  }
}

/** What a scan can look for, once the card is accepted. */
export const productsKnown = (workspaceId: string, { products }: RoomSetupCompany): string | undefined =>
  products ?? getUserProfile(workspaceId)?.profileText?.trim();

/**
 * Saves the company before anything is scheduled or scanned, so a failed scan costs none of the
 * answers. The two flags are independent: dailyScan only touches the schedules, firstPass only the
 * scan that starts now. Without a company the default {} saves nothing, and a scan can still run
 * on the profile saved earlier.
 */
export async function applyRfpRoomSetup(
  workspaceId: string,
  {
    company = {},
    firstPass,
    dailyScan,
  }: { company: RoomSetupCompany | undefined; firstPass: boolean; dailyScan: boolean },
): Promise<{ runIds: string[]; firstScanError: string | null }> {
  saveCompany(workspaceId, company);
  const installed = readInstalledMap(workspaceId);
  const packIds = RFP_PACK_IDS.filter((packId) => installed[packId]);
  if (dailyScan) turnOnMorningScan(workspaceId, packIds);
  const products = productsKnown(workspaceId, company);
  // Needs all three: the owner's wish, a text to search for and an installed RFP pack. A blank
  // profile is trimmed to an empty string and so starts no scan.
  const scan =
    firstPass && products && packIds.length > 0 ? await startFirstScan(workspaceId, products) : undefined;
  // A scan that was not started gives no ids and no error. With two run ids and an error the
  // caller sees the ids and null; with no ids it sees the error.
  const { runIds = [], error = null } = scan ?? {};
  // What one source could not do shows with the scan that runs.
  return { runIds, firstScanError: runIds.length > 0 ? null : error };
}

/**
 * Sorted by last update before the limit, so when there are more documents than one research run
 * takes, the oldest are left out.
 */
const knowledgeDocsToRead = (workspaceId: string) =>
  getDb()
    .select({ id: knowledgeDocs.id, title: knowledgeDocs.title })
    .from(knowledgeDocs)
    .where(
      and(
        eq(knowledgeDocs.workspaceId, workspaceId),
        eq(knowledgeDocs.active, true),
        ne(knowledgeDocs.activationMode, 'never'),
      ),
    )
    .orderBy(desc(knowledgeDocs.updatedAt))
    .limit(MAX_DOCS_PER_RUN)
    .all();

/** The documents are read in the background, and the card shows what is found. */
export async function proposeCompanyFacts(
  input: SetupTurn & { profile?: string | undefined; readKnowledge: boolean },
) {
  const { workspaceId } = input;
  const docs = input.readKnowledge ? knowledgeDocsToRead(workspaceId) : [];
  const research =
    docs.length > 0
      ? await startResearch({ workspaceId, docIds: docs.map(({ id }) => id) })
      : ({ started: false, reason: 'no knowledge documents' } as const);
  // Stays empty unless the research has really started, so the card names no document that is not
  // being read.
  const reading = research.started ? docs.map(({ title }) => title.slice(0, MAX_TITLE_CHARS)) : [];
  // Trimmed before it is cut, so leading blanks use up none of the allowed length. A blank profile
  // becomes an empty string, which the spread below leaves out of the payload.
  const profile = input.profile?.trim().slice(0, MAX_SETUP_PROFILE_CHARS);
  const { id } = createRoomSetupItem({
    ...input,
    kind: 'facts',
    payload: { ...(profile && { profile }), readingDocs: reading },
  });
  return {
    itemId: id,
    reading,
    readingStarted: research.started,
    reason: research.started ? null : research.reason,
    waiting: factsWaiting(workspaceId).length,
  };
}

/** Puts what the owner has just said of the company before them, under the reply to it. */
export async function offerCompanyFacts(turn: SetupTurn, message: string): Promise<void> {
  // submitOwnerRequest does not wait for this call, so an error has to end here or it would become
  // an unhandled rejection.
  try {
    const noted = await captureRoomMessageFacts(turn.workspaceId, message);
    if (noted > 0) createRoomSetupItem({ ...turn, kind: 'facts', payload: { readingDocs: [] } });
  } catch (err) {
    log.warn({ err, runId: turn.runId }, 'A message could not be read for company facts');
  }
}

/** The labelled facts too, such as a license number, which are claims and no entities. */
const factsWaiting = (workspaceId: string) => [
  ...listStateCandidates(workspaceId).map(({ id, name, summary }) => ({ id, name, summary })),
  ...listOrganizationFactCandidates(workspaceId).map(({ claimId, label, value, conflictsWith }) => ({
    id: claimId,
    name: `${label}: ${value}`,
    summary: conflictsWith && `Until now: ${conflictsWith}`,
  })),
];

/** What an open facts card shows. */
export const companyFactsWaiting = (workspaceId: string) => ({
  candidates: factsWaiting(workspaceId),
  isReading: getSetupState(workspaceId).phase === 'researching',
});

/**
 * Resolves the card last: if confirming a fact throws, the card stays open and can be sent again.
 */
export function confirmCompanyFactsCard(input: {
  workspaceId: string;
  programId: string;
  itemId: string;
  entityIds: readonly string[];
  profile?: string | undefined;
}): { confirmed: number; profileSaved: boolean } {
  const { workspaceId, programId, itemId } = input;
  const { item } = roomItem(workspaceId, programId, itemId, NO_FACTS_CARD);
  if (item.kind !== 'facts') throw new ServiceError('NOT_FOUND', NO_FACTS_CARD);
  // A second click on an answered card gets zeros and no error, and changes nothing.
  if (item.state !== 'open') return { confirmed: 0, profileSaved: false };
  const waiting = new Set(factsWaiting(workspaceId).map(({ id }) => id));
  // Claims and entities are confirmed by different functions, and this set tells which of the two
  // an id needs.
  const labelled = new Set(listOrganizationFactCandidates(workspaceId).map(({ claimId }) => claimId));
  // Drops repeated ids and those no longer waiting: with only "a" waiting, ["a", "a", "b"] becomes
  // ["a"] and confirmed is 1.
  const chosen = [...new Set(input.entityIds)].filter((id) => waiting.has(id));
  for (const id of chosen) (labelled.has(id) ? confirmProposedFact : confirmStateEntity)(workspaceId, id);
  // Runs after the facts are confirmed. A failure is only logged, so the confirmed facts stand and
  // the card is still resolved.
  try {
    if (chosen.length > 0) writeProductProfileSections(workspaceId);
  } catch (err) {
    log.warn({ err, workspaceId }, 'The scoring guidelines could not be rewritten');
  }
  const profileText = input.profile?.trim();
  if (profileText) upsertUserProfile({ workspaceId, profileText });
  resolveItem(itemId, 'applied');
  return { confirmed: chosen.length, profileSaved: Boolean(profileText) };
}
