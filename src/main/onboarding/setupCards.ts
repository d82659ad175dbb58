/** The questions with which Home sets a new workspace up. They are worked out anew at each read. */
import { eq, inArray, sql } from 'drizzle-orm';
import { getIntegrationId } from '#main/connections/index.ts';
import {
  chatSessions,
  connections,
  getAppSetting,
  getDb,
  getSetting,
  getSetupRoute,
  hasSkippedSetup,
  isSetupStepResolved,
  knowledgeEntities as entities,
  knowledgeVaults,
  readInstalledMap,
  workflowRuns,
} from '#main/db/index.ts';
import { getUserProfile, listStateCandidates } from '#main/knowledge/index.ts';
import { getOnboardingFlag, getProgramFlag, hasRow } from '#main/lib/index.ts';
import { canReachModels } from '#main/models/index.ts';
import {
  RANK,
  STEP_ORDER,
  type CandidateFact,
  type DecisionCard,
  type SetupCardDetails,
  type SetupCardStep,
} from '#shared/feed/index.ts';
import { mayReadGmail } from '#shared/integrationTemplate.ts';
import { RFP_CONTEXT_CONTRACT, substrateTypesFor } from '#shared/knowledge/index.ts';
import { RFP_PACK_IDS } from '#shared/packs/index.ts';
import { pageTourSettingKey } from '#shared/pageTours.ts';
import { firstRunSnapshot } from './firstRunSnapshot.ts';
import { STEP_COPY } from './setupCardTexts.ts';

const FACT_CATEGORIES = ['products_services', 'capabilities', 'certifications'];
const MAX_FACTS_PER_CATEGORY = 4;
const MAX_FACTS = 6;
const EMAIL_INTEGRATIONS = new Set(['google-workspace', 'microsoft-365']);
const RANK_PER_STEP = 10;
/** Without a key nothing new can be done: it comes after all that waits for the owner already, and before the rest. */
const KEY_RANK = RANK.blocking + 700;

const typesOf = (categoryKey: string) =>
  RFP_CONTEXT_CONTRACT.requirements.filter(({ key }) => key === categoryKey).flatMap(substrateTypesFor);

function candidateFacts(workspaceId: string): CandidateFact[] {
  const candidates = listStateCandidates(workspaceId);
  return FACT_CATEGORIES.flatMap((categoryKey) => {
    const types = new Set<string>(typesOf(categoryKey));
    return candidates
      .filter(({ type }) => types.has(type))
      .slice(0, MAX_FACTS_PER_CATEGORY)
      .map(({ id, name, summary }) => ({ entityId: id, categoryKey, name, note: summary }));
  }).slice(0, MAX_FACTS);
}

/** In any workspace. */
const emailConnectionExists = (): boolean =>
  getDb()
    .select({
      config: connections.config,
      revoked: connections.revoked,
      oauthScopes: connections.oauthScopes,
    })
    .from(connections)
    .where(eq(connections.status, 'connected'))
    .all()
    .some(({ config, revoked, oauthScopes }) => {
      const integrationId = getIntegrationId(config) ?? '';
      // An owner may have let Google open the calendar only.
      const isRefused = integrationId === 'google-workspace' && !mayReadGmail(oauthScopes);
      return !revoked && !isRefused && EMAIL_INTEGRATIONS.has(integrationId);
    });

const confirmedProductsFactExists = (workspaceId: string): boolean =>
  hasRow(
    entities,
    eq(entities.workspaceId, workspaceId),
    inArray(entities.type, typesOf('products_services')),
    eq(entities.status, 'active'),
    sql`coalesce(${entities.authority}, ${entities.affirmedAt}) IS NOT NULL`,
  );

function cardOf(setup: SetupCardDetails): DecisionCard {
  const { step } = setup;
  const { skipLabel, ...texts } = STEP_COPY[step];
  return {
    ...texts,
    id: `setup:${step}`,
    decisionKey: `setup:${step}`,
    source: { type: 'setup', id: step },
    lifecycle: 'setup',
    kind: 'setup',
    meta: null,
    agentName: null,
    agentAvatar: null,
    priority: null,
    href: null,
    actions: [{ id: 'skip', label: skipLabel, tone: 'ghost', resolves: { via: 'setup.skip', step } }],
    rank: (step === 'model_key' ? KEY_RANK : RANK.normal) + RANK_PER_STEP * STEP_ORDER.indexOf(step),
    ageMs: 0,
    teammate: null,
    setup,
  };
}

/** A search that has ended with finds needs no card: the finds have their own. */
function firstRunCards(workspaceId: string): DecisionCard[] {
  const firstRun = firstRunSnapshot(workspaceId);
  if (!firstRun) return [];
  const card = cardOf({ step: 'first_run', firstRun });
  if (firstRun.running) return [{ ...card, statusChip: 'First search · running' }];
  return firstRun.found === 0 ? [{ ...card, title: 'First search done — nothing matched yet' }] : [];
}

function digestCards(workspaceId: string): DecisionCard[] {
  const installed = readInstalledMap(workspaceId);
  const packId = RFP_PACK_IDS.find((id) => installed[id]);
  return packId && confirmedProductsFactExists(workspaceId) ? [cardOf({ step: 'digest', packId })] : [];
}

const hasBegun = (workspaceId: string): boolean =>
  Object.keys(readInstalledMap(workspaceId)).length > 0 ||
  hasRow(chatSessions, eq(chatSessions.workspaceId, workspaceId)) ||
  hasRow(workflowRuns, eq(workflowRuns.workspaceId, workspaceId));

/** What is still open, in the order in which it is asked. Work that has begun has answered what should be done first. */
function* openQuestions(workspaceId: string, asksAboutBids: boolean): Generator<DecisionCard> {
  const isOpen = (step: SetupCardStep) => !isSetupStepResolved(workspaceId, step);
  if (isOpen('model_key') && !canReachModels()) yield cardOf({ step: 'model_key' });
  if (isOpen('hero') && !hasBegun(workspaceId)) yield cardOf({ step: 'hero' });
  const candidates = isOpen('confirm_facts') ? candidateFacts(workspaceId) : [];
  if (candidates.length > 0) yield cardOf({ step: 'confirm_facts', candidates });
  if (isOpen('role') && !getUserProfile(workspaceId)?.role) yield cardOf({ step: 'role' });
  if (asksAboutBids) {
    for (const step of ['certifications', 'deal_band', 'geography_runway'] as const)
      if (isOpen(step)) yield cardOf({ step });
    if (!getProgramFlag(workspaceId, 'programs.guidedFirstRun') && isOpen('digest'))
      yield* digestCards(workspaceId);
  }
  if (isOpen('connect_email') && !emailConnectionExists()) yield cardOf({ step: 'connect_email' });
  if (isOpen('import_notes') && !hasRow(knowledgeVaults, eq(knowledgeVaults.workspaceId, workspaceId)))
    yield cardOf({ step: 'import_notes' });
  if (getAppSetting(pageTourSettingKey('home')) === null) yield cardOf({ step: 'tour' });
}

/** One question at a time, and beside it how the first search goes. */
export function buildSetupCards(workspaceId: string): DecisionCard[] {
  if (!getOnboardingFlag(workspaceId, 'onboarding.fastStart')) return [];
  // The wizard has asked all of this, in the days when it came first.
  if (getSetting(workspaceId, 'onboardingComplete') === 'true') return [];
  if (hasSkippedSetup(workspaceId)) return [];
  // Where the room holds an interview, it asks these questions itself.
  const asksAboutBids =
    getSetupRoute(workspaceId) === 'rfp' && !getProgramFlag(workspaceId, 'programs.roomSetupInterview');
  const followsSearch =
    asksAboutBids &&
    getProgramFlag(workspaceId, 'programs.guidedFirstRun') &&
    !isSetupStepResolved(workspaceId, 'first_run');
  const [question] = openQuestions(workspaceId, asksAboutBids);
  return [...(followsSearch ? firstRunCards(workspaceId) : []), ...(question ? [question] : [])];
}
