/*
 * Defines the playbooks that search for government requests for proposals, score them against what
 * the owner sells, and publish new matches as cards with a digest. The federal and the state and
 * local (SLED) variants share fields, inputs and most steps through constants and small builders.
 * The federal plan is one straight chain. The SLED plan starts with two searches, joins them in
 * op_merge and hangs the remaining chain on that step, with a check of links and deadlines before
 * publishing. The success criteria look for signs in the run's trace that the searching and
 * collecting took place.
 */
import type { AuthoringRequirements } from '../../schemas/authoringRequirements.ts';
import type { SemanticOperation, SemanticPlan } from '../../schemas/semanticPlan.ts';
import type { SuccessCriterion } from '../../schemas/successCriterion.ts';
import {
  ASK_FOR_PRODUCTS,
  derived,
  extracted,
  HANDS_ON_RECORDS,
  inSequence,
  operation,
  RUN_INPUT_ANCHOR,
  SCORE_INPUT_ANCHOR,
  toScheduledPlan,
  toScheduledRequirements,
} from './seedBuilders.ts';

/**
 * The one pass mark for scoring, checking, dedup and publishing: 70 passes and 69 does not. The
 * goals and the minScore argument all take it from here, so the text given to the model and the
 * filter of the tool stay equal.
 */
const MIN_SCORE = 70;
/** How far back a notice may have been posted. What the owner scopes is its deadline. */
const RECALL_DAYS = 180;

/**
 * Extracted fields come from the notice, derived ones from the run's own scoring. SLED reuses this
 * list without naics and adds three fields for its checks, so an addition here reaches both
 * channels.
 */
const FEDERAL_FIELDS = [
  extracted('externalId', 'string', true),
  extracted('title', 'string', true),
  extracted('agency', 'string'),
  extracted('naics', 'string'),
  extracted('responseDeadline', 'date'),
  extracted('url', 'url', true),
  extracted('summary', 'string'),
  extracted('estimatedValue', 'number'),
  derived('score', 'number'),
  derived('rationale', 'string'),
];

/**
 * The id and the name are the same word. The search goal mentions dueWithinDays, minDaysToRespond
 * and naics by these names, so renaming an input means editing that text too.
 */
const input = (name: string, type: 'text' | 'number', label: string, required = false) => ({
  id: name,
  name,
  type,
  label,
  required,
});

/** The collection's name and the streams below key what earlier runs have seen: never rename one. */
const OPPORTUNITY = {
  type: 'rfp_opportunity',
  collectionName: 'opportunities',
  dedupUnit: 'published_only',
  identityHint: 'externalId',
};

/**
 * Only products is required, because fit cannot be scored without it. The 180-day window limits
 * when a notice was posted, whereas dueWithinDays and minDaysToRespond concern its deadline. The
 * SLED requirements are spread from this object, so the cadence, window and inputs set here hold
 * there as well.
 */
export const FEDERAL_RFP_AUTHORING_REQUIREMENTS: AuthoringRequirements = {
  cadence: { kind: 'manual' },
  sources: [
    {
      id: 'govcon',
      label: 'Federal RFP API',
      kind: 'mcp_tool',
      toolName: 'search_rfps',
      selectedByUser: true,
    },
  ],
  entity: {
    ...OPPORTUNITY,
    pluralLabel: 'Federal RFP Opportunities',
    dedupStream: 'rfp:federal',
    fieldShape: FEDERAL_FIELDS,
  },
  window: { kind: 'lookback_days', days: RECALL_DAYS },
  output: { shape: 'artifact', destination: { kind: 'workspace', target: 'Federal RFP Digest' } },
  inputs: [
    input('products', 'text', 'What you sell (products / services)', true),
    input('location', 'text', 'Location preference'),
    input('keywords', 'text', 'Search keywords'),
    input('naics', 'text', 'NAICS codes'),
    input('dueWithinDays', 'number', 'Response due within (days)'),
    input('minDaysToRespond', 'number', 'Minimum days to respond'),
  ],
  constraints: [
    'Do not send NAICS codes to the search unless the owner supplied them: the source applies them as a hard AND filter, which collapses recall.',
    'Search keywords must be single common words: the source AND-matches every word, so a phrase returns nothing.',
    'A shared NAICS code is not product fit.',
    'The federal channel has low volume: zero to three on-domain hits is a normal run, not a failure to pad around.',
  ],
  examples: [],
};

/**
 * Replaced keys are replaced whole: none of the federal constraints carry over, and the entity is
 * rebuilt from OPPORTUNITY. The stream rfp:sled is separate from rfp:federal, so publishing a
 * notice in one channel does not make it count as seen in the other.
 */
export const SLED_RFP_AUTHORING_REQUIREMENTS: AuthoringRequirements = {
  ...FEDERAL_RFP_AUTHORING_REQUIREMENTS,
  sources: [
    {
      id: 'highergov',
      label: 'HigherGov (state/local)',
      kind: 'mcp_tool',
      toolName: 'search_rfps',
      selectedByUser: true,
    },
  ],
  entity: {
    ...OPPORTUNITY,
    pluralLabel: 'SLED RFP Opportunities',
    dedupStream: 'rfp:sled',
    fieldShape: [
      ...FEDERAL_FIELDS.filter(({ name }) => name !== 'naics'),
      derived('verified', 'boolean'),
      derived('linkStatus', 'string'),
      derived('dueDateStatus', 'string'),
    ],
  },
  output: { shape: 'artifact', destination: { kind: 'workspace', target: 'SLED RFP Digest' } },
  constraints: [
    'NAICS is a coarse gate, not the relevance filter: score domain fit first.',
    'Never present an unverified link or a stale deadline as fact; only verified opportunities are published as cards.',
  ],
};

/**
 * The sourceId must be the id of a source in the matching requirements, "govcon" or "highergov".
 * The filters text is set into the goal as whole sentences, so it needs its own full stop. One
 * call for each keyword widens the search: the source matches every word of a query, so two words
 * in one call would find fewer notices than two calls. The dependsOn of op_merge names op_search,
 * so that id cannot change alone.
 */
const searchSource = (sourceId: string, title: string, filters: string): SemanticOperation =>
  operation({
    id: 'op_search',
    type: 'search_records',
    title,
    goal: `Search for open solicitations. ${RUN_INPUT_ANCHOR}; when that holds only its placeholder, ${ASK_FOR_PRODUCTS}. Make one call for each of three to five keywords: the owner's own when given, else words for the products. Each query is one common word, since every word of it must match. Pass dueWithinDays and minDaysToRespond when given, and naics only when the owner supplied codes. ${filters} A source listed under errors was not searched: say so, and never report it as having nothing.`,
    sourceRefs: [sourceId],
    inferredTools: ['search_rfps'],
    outputContract: HANDS_ON_RECORDS,
  });

/**
 * Both plans use this step, so its wording must fit either channel. Collecting leaves relevance
 * alone because a notice dropped here would never get a score. An empty result ends the run before
 * scoring, publishing and the digest.
 */
const STAGE = operation({
  id: 'op_stage',
  type: 'stage_records',
  title: 'Collect the opportunities',
  goal: 'Stage every opportunity found, with its fields unchanged, as items. Leave none out for relevance: scoring decides that. With nothing found, say so in one sentence and end.',
  inferredTools: ['stage_opportunities'],
  outputContract: HANDS_ON_RECORDS,
  onEmpty: 'skip_downstream',
});

/**
 * The scoring call sees only what it is handed, so the goal says what to hand it. The runtime stages every search
 * hit by itself: one that collecting has dropped, such as an expired notice, must not get a score and a card.
 */
const score = (channel: string): SemanticOperation =>
  operation({
    id: 'op_score',
    type: 'rank_records',
    title: 'Score the opportunities',
    goal: `Score every staged opportunity from 0 to 100 against ${SCORE_INPUT_ANCHOR} by the ${channel} scoring guideline; the profile, the guideline's rules and today's date are passed as the rubric. Product fit comes first: an opportunity that fails the product-fit gate scores below ${MIN_SCORE}. Return for each its key, externalId, score and a one-sentence rationale that cites only its own fields, and nothing else. The call takes where {"stagedBy":null}, which leaves out raw search hits that were not collected.`,
    outputContract: HANDS_ON_RECORDS,
  });

/** Publishing takes every record with a passing score, so one that was seen before must lose its own. */
const KEEP_NEW = operation({
  id: 'op_filter',
  type: 'filter_unseen',
  title: 'Skip what was published before',
  goal: `Of the opportunities that scored ${MIN_SCORE} or more, keep those that no earlier run has published. Set the score of every one that was seen before to null (stage_record with the record's key and merge true), so that it is not published again. Mark nothing as seen yourself. With none unseen, do that first, then say so in one sentence and end.`,
  outputContract: HANDS_ON_RECORDS,
  onEmpty: 'skip_downstream',
});

/**
 * The tool picks records by their saved score, so this step relies on op_filter having set the
 * scores of known ones to null. A new notice with 82 is published, one with 65 is not, and one
 * with 82 that was published before has null by now and stays out. With where given, a record must
 * match it too; SLED passes verified: true, which op_verify alone may set. Without it the key is
 * left out of the arguments altogether.
 */
const publish = (packId: string, where?: Record<string, unknown>): SemanticOperation =>
  operation({
    id: 'op_emit',
    type: 'emit_records',
    title: 'Publish the matches',
    goal: `Publish each ${where ? 'verified ' : ''}opportunity with a saved score of ${MIN_SCORE} or more as a card.`,
    toolArgs: { packId, recordType: OPPORTUNITY.type, minScore: MIN_SCORE, ...(where && { where }) },
  });

/**
 * The label is the same text as the output target in the requirements, such as "SLED RFP Digest",
 * and today's date follows it in the document's name. A tool builds the table so that the model
 * does not retype figures and links.
 */
const writeDigest = (label: string): SemanticOperation =>
  operation({
    id: 'op_digest',
    type: 'write_artifact',
    title: 'Write the digest',
    goal: `Have render_opportunities_digest build the digest, titled "${label} — " and today's date, and save its content unchanged as a document of that name. Never rebuild the table by hand. End with one or two sentences: how many were found, how many are new matches, and any source that could not be searched.`,
    inferredTools: ['render_opportunities_digest'],
    outputContract: { produces: 'artifact' },
  });

/**
 * The order matters: scoring needs the staged records, op_filter needs the scores to know which
 * passed, and publishing needs the scores that op_filter has cleared. The posting date in the
 * search text comes from RECALL_DAYS, as does the window in the requirements, so both say 180
 * days.
 */
export const FEDERAL_RFP_SEMANTIC_PLAN: SemanticPlan = {
  version: 'semantic-ir/0.1',
  archetype: 'record_pipeline',
  title: 'Find Federal RFP Opportunities',
  objective: 'Find open federal solicitations that fit what the owner sells, and publish the new matches.',
  operations: inSequence([
    searchSource(
      'govcon',
      'Search federal solicitations',
      `Set postedSince to ${RECALL_DAYS} days ago. Few hits are normal: never pad them with unrelated keywords.`,
    ),
    STAGE,
    score('federal'),
    KEEP_NEW,
    publish('federal-rfp'),
    writeDigest('Federal RFP Digest'),
  ]),
};

/**
 * A daily run that looks back 180 days finds mostly the same notices as the day before. The stream
 * rfp:federal, kept from the manual playbook, is what stops a published one from coming out again.
 */
export const FEDERAL_RFP_DIGEST_AUTHORING_REQUIREMENTS = toScheduledRequirements(
  FEDERAL_RFP_AUTHORING_REQUIREMENTS,
  { cron: '0 13 * * *', timezone: 'UTC', humanLabel: 'Daily at 13:00 UTC' },
);
/**
 * Takes its steps from the manual plan under a title of its own, so the steps are written only
 * once.
 */
export const FEDERAL_RFP_DIGEST_SEMANTIC_PLAN = toScheduledPlan(FEDERAL_RFP_SEMANTIC_PLAN, {
  title: 'Daily Federal RFP Digest',
}).plan;

/** A run may lose either search, so no other operation names the tools of the two. */
export const SLED_RFP_SEMANTIC_PLAN: SemanticPlan = {
  version: 'semantic-ir/0.1',
  archetype: 'record_pipeline',
  title: 'Find State and Local RFP Opportunities',
  objective:
    'Find open state, local and education solicitations that fit what the owner sells, check them, and publish the new matches.',
  operations: [
    searchSource(
      'highergov',
      'Search state and local solicitations',
      'When the location preference names states, pass one as state in each call.',
    ),
    operation({
      id: 'op_search_web',
      type: 'search_records',
      title: 'Search the public web',
      goal: `Search the web for open state, local and education solicitations. ${RUN_INPUT_ANCHOR}. Get the procurement sites for the location preference from resolve_procurement_domains, then search once for each of two or three products, with those sites as include_domains and once more without. Open up to eight hits that look like a single notice (fetch_web) for their agency and deadline.`,
      query: '{{derived:product}} request for proposals',
      inferredTools: ['web_search', 'resolve_procurement_domains', 'fetch_web'],
      outputContract: HANDS_ON_RECORDS,
    }),
    operation({
      id: 'op_merge',
      type: 'aggregate',
      title: 'Join the two searches',
      goal: 'Join the search results, passed as inputs, into one list with one entry for each solicitation. Keep the entries of the data source unchanged. For a notice from the web give externalId and url (both its address), sourceId "public-web" and title, and agency, responseDeadline, summary and estimatedValue only where its page states them. Drop news, awards and lists of many bids. Score nothing yet.',
      dependsOn: ['op_search', 'op_search_web'],
      outputContract: HANDS_ON_RECORDS,
    }),
    ...inSequence(
      [
        STAGE,
        score('state and local'),
        operation({
          id: 'op_verify',
          type: 'verify',
          title: 'Check links and deadlines',
          goal: `Check the link and the deadline of every opportunity that scored ${MIN_SCORE} or more, going on while nextOffset is not null. Only this check may set a record's field "verified".`,
        }),
        KEEP_NEW,
        publish('sled-rfp', { verified: true }),
        writeDigest('SLED RFP Digest'),
      ],
      'op_merge',
    ),
  ],
};

/**
 * The first pattern wants a call of search_rfps, with or without a prefix before the tool's name.
 * The second is met by a staging call or by an empty result list, since a search that found
 * nothing leaves nothing to collect. Its optional backslash lets it match both "results": [] and
 * the escaped \"results\": []. Being non-blocking, it does not fail a run by itself.
 */
export const RFP_DISCOVERY_SUCCESS_CRITERIA: readonly SuccessCriterion[] = [
  String.raw`/tool:\S*search_rfps/`,
  {
    // The server answers with JSON as text, whose quotes may stand escaped in the trace.
    pattern: String.raw`/tool:stage_opportunities|"results\\?":\s*\[\s*\]/`,
    label: 'What the search found was collected for scoring',
    blocking: false,
  },
];

/**
 * Adds a web_search call to the shared criteria, as the SLED plan has a second search. The list is
 * spread, so a change to the shared criteria applies here too.
 */
export const SLED_DISCOVERY_SUCCESS_CRITERIA: readonly SuccessCriterion[] = [
  ...RFP_DISCOVERY_SUCCESS_CRITERIA,
  String.raw`/tool:\S*web_search/`,
];
