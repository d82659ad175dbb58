/*
 * Judges from the wording of a tool's output whether its source gave results, had nothing, refused
 * access or failed. Output from a search over several sources is judged source by source from its
 * results and errors lists; other output is turned into text and tested against patterns in a
 * fixed order. The curation classifier beside them says how authoritative a tool's source is. None
 * of these functions keeps state between calls.
 */
import { mcpBridge, parseConnectionId, type CurationTags } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';

export type OutputClass = 'productive' | 'empty' | 'blocked' | 'failed';

/**
 * Shorter output is never productive, whatever it contains.
 */
const MIN_PRODUCTIVE_OUTPUT_CHARS = 120;
const OPENING_CHARS = 200;
/** A refusal comes first; further on, the same words belong to the page that was read. */
const ANSWER_CHARS = 600;
const MAX_NOTE_CHARS = 160;

/**
 * These patterns have no case flag, so callers must lower the text first. The leading \W* also
 * lets JSON that begins with {"error" count as opening with an error.
 */
const FAILURE =
  /^\W*(?:error|exception|failed|failure|unable to|could not|cannot)\b|\b(?:request|search|query|fetch|call) (?:has )?failed\b|\btimed out\b|\b(?:internal server error|bad gateway|service unavailable|gateway timeout)\b/;
const CREDENTIAL =
  /\b(?:api[ _-]?key|credentials?|access token|authentication|authorization|subscription|sign[ -]?in|log[ -]?in) (?:is |are |was |has )?(?:required|missing|invalid|needed|expired|not (?:set|configured|valid))|\bunauthori[sz]ed\b|\b(?:missing|invalid|expired) (?:api[ _-]?key|credentials?|access token)\b/;
const BLOCKED =
  /\b(?:access (?:is |was )?denied|forbidden|captcha|are you a robot|unusual traffic|too many requests|rate[ -]?limit(?:ed)?|quota (?:is |was |has been )?(?:exceeded|reached|used up)|behind a paywall|(?:http|status)(?: code)?:? (?:401|403|429|451))\b/;
const EMPTY =
  /\bno (?:\w+ ){0,2}(?:results?|records?|matches|hits|items|opportunities|data)\b|\bnothing (?:was )?found\b|\b0 (?:results?|records?|matches|hits)\b|"(?:results?|records?|opportunit(?:y|ies)|hits)"\s*:\s*\[\s*\]/;
const RECORD_LIST = /"(?:results?|records?|opportunit(?:y|ies)|hits)"\s*:\s*\[\s*\{/;

/** Whether a text says that its source lets nobody in, or not without a key. */
export const saysBlocked = (text: string): boolean => {
  const opening = text.slice(0, ANSWER_CHARS).toLowerCase();
  return CREDENTIAL.test(opening) || BLOCKED.test(opening);
};

/**
 * One link is not enough, since a refusal or an empty answer often carries one too.
 */
const showsResults = (text: string, lowered: string): boolean =>
  /\btitle:\s*\S/.test(lowered) ||
  RECORD_LIST.test(text) ||
  (lowered.match(/https?:\/\//g)?.length ?? 0) >= 2;

/** What a source gave that answered without an error. */
export function classifyOkOutput(output: unknown): OutputClass {
  // JSON.stringify gives undefined for undefined; the empty text then ends as "empty".
  const text = typeof output === 'string' ? output : (JSON.stringify(output) ?? '');
  const lowered = text.toLowerCase();
  if (FAILURE.test(lowered.slice(0, OPENING_CHARS))) return 'failed';
  const isLong = text.length >= MIN_PRODUCTIVE_OUTPUT_CHARS;
  if (isLong && showsResults(text, lowered)) return 'productive';
  if (saysBlocked(text)) return 'blocked';
  if (FAILURE.test(lowered)) return 'failed';
  // Long text without any telling sign counts as productive; short text counts as empty.
  return isLong && !EMPTY.test(lowered.slice(0, ANSWER_CHARS)) ? 'productive' : 'empty';
}

export interface SourceOutcome {
  source: string;
  kind: 'productive' | 'blocked' | 'failed';
  note?: string;
}

/** How each source of a search over several did. Undefined for the output of any other tool. */
export function perSourceOutcomes(output: unknown): SourceOutcome[] | undefined {
  // Both lists must be there, even if one is empty; otherwise the caller judges the output as a
  // whole.
  if (!isRecord(output) || !Array.isArray(output.results) || !Array.isArray(output.errors)) return undefined;
  const named = output.results.flatMap((result) => (isRecord(result) && textOf(result.sourceId)) || []);
  const productive = [...new Set(named)].map((source) => ({ source, kind: 'productive' as const }));
  // A source with both results and an error appears twice here. The report merges the two, and the
  // productive one wins.
  const outcomes = [...productive, ...output.errors.flatMap((error) => errorOutcome(error) ?? [])];
  return outcomes.length > 0 ? outcomes : undefined;
}

function errorOutcome(error: unknown): SourceOutcome | undefined {
  // An error that names no source cannot be put down to any.
  if (!isRecord(error) || typeof error.source !== 'string') return undefined;
  const { source, kind } = error;
  const text = typeof error.error === 'string' ? error.error : '';
  // The kind settles it when it is one of these three; otherwise the message is read. A "quota"
  // error is blocked whatever its text, while "Internal trouble" without a kind is failed.
  const isBlocked = kind === 'credential' || kind === 'quota' || kind === 'disabled' || saysBlocked(text);
  return {
    source,
    kind: isBlocked ? 'blocked' : 'failed',
    ...(text && { note: text.slice(0, MAX_NOTE_CHARS) }),
  };
}

const log = createLogger('research-coverage');

interface CurationVerdict {
  /** "curated", "open-web" or "unknown". */
  tier: string;
  domain?: string;
}

/** Tells whether a tool asks an authoritative source or the open web. */
export function buildCurationClassifier(): (toolName: string) => CurationVerdict {
  const tags = readTags();
  return (toolName) => {
    const connectionId = parseConnectionId(toolName, tags.keys());
    const connection = connectionId === undefined ? undefined : tags.get(connectionId);
    // The tool's own entry is looked at first, and its connection only when that gives no tier.
    for (const { curationTier: tier, domain } of [toolRegistry.get(toolName) ?? {}, connection ?? {}]) {
      if (tier) return { tier, ...(domain && { domain }) };
    }
    return { tier: 'unknown' };
  };
}

function readTags(): Map<string, CurationTags> {
  try {
    return mcpBridge.getConnectionCurationTags();
  } catch (err) {
    log.debug({ err }, 'Could not read what connections are good for (non-fatal)');
    // A failed read costs only the tiers of connections; the report is still built.
    return new Map();
  }
}
