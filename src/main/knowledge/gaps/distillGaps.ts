/** The pass in which a model turns the open signals into a few questions to the owner. */
import { and, desc, eq } from 'drizzle-orm';
import {
  agents,
  getDb,
  getSetting,
  knowledgeDocs,
  knowledgeEntities,
  timestamp,
  upsertSetting,
} from '#main/db/index.ts';
import { getHomeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { callLLMForText, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import { listOrganizationFacts } from '../company/organizationFacts.ts';
import { lastingFacts } from '../memory/lastingFacts.ts';
import { memoryText } from '../memory/memoryItems.ts';
import { MS_PER_DAY } from '../upkeep/ageing.ts';
import { answerAfter, isAnswered } from './answerAfter.ts';
import {
  areTooWeak,
  DISTILL_SYSTEM_PROMPT,
  parseDistillOutput,
  validateDistilledGaps,
} from './distillAnswer.ts';
import { publishOpenGaps } from './gapCards.ts';
import { listGaps, upsertGap } from './gapRecords.ts';
import {
  collectDerivedSignals,
  keptAnswers,
  listOpenSignals,
  markSignalsConsumed,
  type GapSignal,
} from './signals.ts';

const log = createLogger('knowledge-gaps');

const DERIVED_LOOKBACK_DAYS = 7;
const SIGNAL_TTL_DAYS = 30;
/**
 * Larger than what one pass sends, as expired signals and kept answers are still taken out of this
 * list.
 */
const LISTED_SIGNALS = 200;
const SIGNALS_PER_PASS = 80;
const MAX_KNOWN_DOCUMENTS = 80;
const MAX_KNOWN_ENTITIES = 60;
const MAX_REMEMBERED = 40;
const MAX_FACT_CHARS = 160;
const MAX_NAME_CHARS = 100;
const MAX_ANSWER_TOKENS = 2000;

type Reason = 'disabled' | 'no_signals' | 'over_budget' | 'llm_failed' | 'no_model' | 'bad_output';

/**
 * Both forms carry the counts, so a caller can read them without looking at the reason.
 */
export type GapDistillResult =
  | { ran: true; created: number; updated: number }
  | { ran: false; reason: Reason; created: 0; updated: 0 };

/** Stored, or each start would ask again about signals that have come to nothing. */
const LAST_PASS_KEY = 'knowledge.lastGapPassAt';
/** Of those whose answer was unusable: the next start may ask again. */
const failedPassAt = new Map<string, string>();

/**
 * The later of the stored time and the one in memory, compared as text. An empty string sorts
 * before each timestamp, so in a workspace without a pass every signal counts as new.
 */
const lastModelPassAt = (workspaceId: string): string => {
  const [answered, failed] = [getSetting(workspaceId, LAST_PASS_KEY), failedPassAt.get(workspaceId)];
  return [answered ?? '', failed ?? ''].toSorted().at(-1) ?? '';
};

const didNotRun = (reason: Reason): GapDistillResult => ({ ran: false, reason, created: 0, updated: 0 });
const daysAgo = (days: number): string => timestamp(Date.now() - days * MS_PER_DAY);

/**
 * Gathers signals, asks the model once, and stores what holds up. Nothing is consumed for a failed
 * call, a missing model or an unusable answer, apart from signals that expired, so a later pass
 * can take the same ones up again.
 */
export async function distillGaps(workspaceId: string): Promise<GapDistillResult> {
  if (!getHomeFlag(workspaceId, 'home.knowledgeGaps')) return didNotRun('disabled');
  // Comes before the signals are listed, so that the derived ones take part in this very pass.
  collectDerivedSignals(workspaceId, daysAgo(DERIVED_LOOKBACK_DAYS));
  // Taken only now, or the derived signals would look new to the next pass.
  const now = timestamp();
  const lastPass = lastModelPassAt(workspaceId);
  // Unanswered searches are left out before the weakness check, so they cannot help to make up the
  // two distinct sources it wants.
  const signals = withoutWeakAgain(liveSignals(workspaceId).filter(isAnswered), lastPass);
  // At least one signal must be newer than the last pass, or the model would be asked the same
  // thing again. Older open ones then go along with it.
  if (areTooWeak(signals) || signals.every(({ createdAt }) => createdAt <= lastPass)) {
    // The cards are brought up to date even without a model call, since facts may have been
    // confirmed and the ranking depends on the current time.
    publishOpenGaps(workspaceId);
    return didNotRun('no_signals');
  }
  if (!withinBudget(workspaceId)) return didNotRun('over_budget');

  // Read once and used twice: for the prompt, and for the sentence that tells the owner why he is
  // asked.
  const agentNames = agentNamesOf(workspaceId);
  const prompt = buildDistillUserPrompt(buildKnownFacts(workspaceId), signals, agentNames);
  let answer: string | null;
  try {
    answer = await callGapModel(workspaceId, prompt);
  } catch (err) {
    // The time of the pass is not noted here, so the same signals count as new at the next call.
    log.warn({ err, workspaceId }, 'knowledge-gap distill LLM failed');
    return didNotRun('llm_failed');
  }
  if (answer === null) return didNotRun('no_model');
  const output = parseDistillOutput(answer);
  if (!output) {
    // Unlike a failed call, an unusable answer holds the same signals back until a newer one
    // arrives or the process restarts. The time is that from before the call, so a signal recorded
    // meanwhile still counts as new.
    failedPassAt.set(workspaceId, now);
    log.warn({ workspaceId, length: answer.length }, 'knowledge-gap distill returned invalid JSON');
    return didNotRun('bad_output');
  }

  // Read again: the owner may have answered while the model wrote.
  const settled = [...listGaps(workspaceId, 'dismissed'), ...listOrganizationFacts(workspaceId)];
  const { candidates, ignored } = validateDistilledGaps(
    output,
    signals,
    new Set(settled.map(({ factKey }) => factKey)),
  );
  const counts = { created: 0, updated: 0 };
  // The time of the pass, the gaps, the consumed signals and the cards belong together. If a step
  // throws, the signals stay open and the pass does not count as done.
  getDb().transaction(() => {
    upsertSetting(workspaceId, LAST_PASS_KEY, now);
    // Holds one gap for each signal: if two candidates cite the same one, the later candidate gets
    // it.
    const gapIdBySignal = new Map<string, string>();
    for (const candidate of candidates) {
      const gap = upsertGap(workspaceId, candidate, agentNames);
      // The gap of this key is no longer open. Its signals do not enter the map and so are not
      // consumed here.
      if (!gap) continue;
      counts[gap.isNew ? 'created' : 'updated']++;
      for (const { id } of candidate.signals) gapIdBySignal.set(id, gap.id);
    }
    // Must come after the gaps are stored, as it needs their ids. Ignored signals are consumed
    // without an entry in the map; those the model neither cited nor ignored stay open until they
    // expire.
    markSignalsConsumed([...gapIdBySignal.keys(), ...ignored.map(({ id }) => id)], gapIdBySignal);
    publishOpenGaps(workspaceId);
  });
  log.info(
    { workspaceId, signals: signals.length, ...counts, ignored: ignored.length },
    'knowledge gaps distilled',
  );
  return { ran: true, ...counts };
}

/** Lets the old ones expire. */
function liveSignals(workspaceId: string): GapSignal[] {
  // Also the border between the two filters below: a signal of exactly this time is still live.
  const oldest = daysAgo(SIGNAL_TTL_DAYS);
  const kept = keptAnswers(workspaceId);
  const open = listOpenSignals(workspaceId, LISTED_SIGNALS);
  markSignalsConsumed(open.filter(({ createdAt }) => createdAt < oldest).map(({ id }) => id));
  // Kept answers are skipped but not consumed. The cut to 80 comes last, so neither they nor
  // expired signals take up places.
  return open.filter(({ id, createdAt }) => createdAt >= oldest && !kept.has(id)).slice(0, SIGNALS_PER_PASS);
}

/** Empty searches that proved nothing in an earlier pass can only be borne out by another one. */
const withoutWeakAgain = (signals: readonly GapSignal[], lastPass: string): GapSignal[] => {
  // One new search brings all the old ones back in. An old search in one chat and a new one in
  // another make two sources, enough to ask; without the new one the old is left out, while
  // signals of other kinds still go through.
  const isNewSearch = ({ kind, createdAt }: GapSignal) => kind === 'retrieval_empty' && createdAt > lastPass;
  return signals.some(isNewSearch) ? [...signals] : signals.filter(({ kind }) => kind !== 'retrieval_empty');
};

const agentNamesOf = (workspaceId: string): Map<string, string> =>
  new Map(
    getDb()
      .select({ id: agents.id, name: agents.name })
      .from(agents)
      .where(eq(agents.workspaceId, workspaceId))
      .all()
      .map(({ id, name }) => [id, name]),
  );

/**
 * Tells the model what it must not ask for. The lists are cut to keep the prompt short, and long
 * texts are shortened one by one; the open and dismissed gaps go in uncut, as their keys have to
 * be matched.
 */
function buildKnownFacts(workspaceId: string) {
  const documents = getDb()
    .select({ folder: knowledgeDocs.folder, title: knowledgeDocs.title })
    .from(knowledgeDocs)
    .where(eq(knowledgeDocs.workspaceId, workspaceId))
    // What he has just had written down is what he must not be asked for.
    .orderBy(desc(knowledgeDocs.updatedAt))
    .limit(MAX_KNOWN_DOCUMENTS)
    .all();
  const entities = getDb()
    .select({ type: knowledgeEntities.type, name: knowledgeEntities.canonicalName })
    .from(knowledgeEntities)
    .where(and(eq(knowledgeEntities.workspaceId, workspaceId), eq(knowledgeEntities.status, 'active')))
    .limit(MAX_KNOWN_ENTITIES)
    .all();
  return {
    confirmedFacts: listOrganizationFacts(workspaceId).map(({ factKey, value }) =>
      `${factKey}: ${value}`.slice(0, MAX_FACT_CHARS),
    ),
    remembered: lastingFacts(workspaceId)
      .slice(0, MAX_REMEMBERED)
      .map((item) => memoryText(item).slice(0, MAX_FACT_CHARS)),
    knowledgeDocuments: documents.map(({ folder, title }) => `${folder}/${title}`.slice(0, MAX_NAME_CHARS)),
    companyRecords: entities.map(({ type, name }) => `${type}: ${name}`.slice(0, MAX_NAME_CHARS)),
    alreadyAsking: listGaps(workspaceId, 'open').map(({ factKey, question }) => `${factKey}: ${question}`),
    ownerSaidNotRelevant: listGaps(workspaceId, 'dismissed').map(({ factKey }) => factKey),
  };
}

/**
 * The ref is the index in this array, so validateDistilledGaps must get the same signals in the
 * same order. Fields that are undefined, such as the agent of a signal without one, drop out of
 * the JSON.
 */
const buildDistillUserPrompt = (
  known: ReturnType<typeof buildKnownFacts>,
  signals: readonly GapSignal[],
  agentNames: ReadonlyMap<string, string>,
): string =>
  JSON.stringify({
    known,
    signals: signals.map((signal, ref) => ({
      ref,
      kind: signal.kind,
      text: signal.question,
      ownerAnswer: signal.answer ?? undefined,
      agentAnswer: answerAfter(signal),
      agent: agentNames.get(signal.agentId ?? ''),
    })),
  });

/** Null without a model. */
async function callGapModel(workspaceId: string, prompt: string): Promise<string | null> {
  const model = resolveModelForTask('knowledge_gap', { workspaceId });
  // Kept apart from an empty answer: an empty string is not null, so it goes on to the parser.
  if (!model) return null;
  const options = { workspaceId, usageType: 'knowledge_gap', maxTokens: MAX_ANSWER_TOKENS };
  // A rejected call surfaces where distillGaps awaits this function, inside its try block.
  return callLLMForText(model, DISTILL_SYSTEM_PROMPT, prompt, options);
}
