/*
 * Turns one text into entities, claims and edges with a single model call. A call first needs a
 * configured model and budget left; then a document is trimmed, while other sources are cut down
 * to the user's lines, and the source kind picks the matching prompt. The answer goes through
 * `parseResult`, and whatever throws on the way becomes a failed result, so callers check flags
 * and catch nothing.
 */
import { createLogger } from '#main/log/index.ts';
import { callLLMForText, resolveModelForTask, withinBudget } from '#main/models/index.ts';
import type { SourceKind } from '../graph/sources.ts';
import { emptyResult, failedResult, type ExtractionResult } from './extractionResult.ts';
import { parseResult } from './parseResult.ts';
import { CONVERSATION_PROMPT, DOCUMENT_PROMPT } from './prompts.ts';

const log = createLogger('claim-extractor');

const MIN_PROJECTED_CHARS = 10;
const MAX_ANSWER_TOKENS = 900;

export interface ExtractionInput {
  workspaceId: string;
  sourceKind: SourceKind;
  /** Sent whole: the caller keeps it short enough. */
  content: string;
}

/** Of a transcript, the owner's lines: what an agent said is no knowledge. Any other text passes whole. */
export function extractUserVoice(text: string): string {
  const lines = text.split(/\r?\n/);
  if (!lines.some((line) => /^(User|Assistant):/.test(line))) return text.trim();
  const kept: string[] = [];
  let isUserTurn = false;
  // A line without a marker belongs to the turn it stands in, and lines before the first marker
  // are dropped. "User: hi", "more", "Assistant: ok", "fine" gives "hi" and "more".
  for (const line of lines) {
    if (line.startsWith('Assistant:')) {
      isUserTurn = false;
    } else if (line.startsWith('User:')) {
      isUserTurn = true;
      const said = line.slice('User:'.length).trimStart();
      if (said) kept.push(said);
    } else if (isUserTurn) {
      kept.push(line);
    }
  }
  return kept.join('\n').trim();
}

const collectText = (workspaceId: string, model: string, systemPrompt: string, userContent: string) =>
  callLLMForText(model, systemPrompt, userContent, {
    workspaceId,
    usageType: 'knowledge_extraction',
    maxTokens: MAX_ANSWER_TOKENS,
  });

async function askModel({ workspaceId, sourceKind, content }: ExtractionInput): Promise<ExtractionResult> {
  const model = resolveModelForTask('knowledge_extraction', { workspaceId });
  if (!model) {
    log.debug({ workspaceId }, 'claim-extractor: no model configured, skipping extraction');
    return { ...emptyResult(), skipped: true };
  }
  // Marked as skipped, so that the caching caller does not store this empty result and asks again
  // once there is budget.
  if (!withinBudget(workspaceId)) {
    log.debug({ workspaceId }, 'claim-extractor: over monthly budget, skipping extraction');
    return { ...emptyResult(), skipped: true };
  }
  const isDocument = sourceKind === 'context_file';
  const text = isDocument ? content.trim() : extractUserVoice(content);
  // Measured after filtering: a long transcript in which the user said "yes" stops here, before a
  // call is paid for.
  if (text.length < MIN_PROJECTED_CHARS) {
    log.debug(
      { length: content.length },
      'claim-extractor: projected content empty after filtering, skipping',
    );
    return emptyResult();
  }
  const systemPrompt = isDocument ? DOCUMENT_PROMPT : CONVERSATION_PROMPT;
  return parseResult(
    await collectText(workspaceId, model, systemPrompt, `source_kind: ${sourceKind}\n\n${text}`),
  );
}

export class ClaimExtractor {
  /** One model call, which writes nothing into the graph. Never fails: see `error` and `skipped` of the result. */
  async extractClaims(input: ExtractionInput): Promise<ExtractionResult> {
    // The `await` matters: a promise returned without it would reject outside this `try`.
    try {
      return await askModel(input);
    } catch (err) {
      log.warn({ err, workspaceId: input.workspaceId }, 'claim-extractor: LLM call failed');
      return failedResult();
    }
  }
}

export const claimExtractor = new ClaimExtractor();
