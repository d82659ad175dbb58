/*
 * Asks a model which claims of a draft its sources do not bear out, and turns the reply into
 * excerpts with reasons. The model is resolved first, then the workspace's budget is checked, and
 * only then do the shortened sources and draft go out in one prompt. A missing model, a refused
 * budget, a failed or timed-out call and broken JSON all end in a throw. A reply without an object
 * in braces counts as no findings.
 */
import { createLogger } from '#main/log/index.ts';
import { checkMonthlyBudget, resolveModelForTask, askModel } from '#main/models/index.ts';
import { describeToday } from '#shared/describeToday.ts';
import { isRecord } from '#shared/isRecord.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';

const log = createLogger('finalization-critic');

/**
 * Sources behind the twelfth are dropped without a word, so the caller has to put those that
 * matter first.
 */
const CRITIC_MAX_SOURCES = 12;
/**
 * `sourcesOfAuthor` cuts at the same length to tell what the critic gets to see of a source and to
 * pass on what stands behind it.
 */
export const CRITIC_SOURCE_CHAR_CAP = 4000;
const MAX_DRAFT_CHARS = 20_000;
const TIMEOUT_MS = 90_000;

const SYSTEM_PROMPT = `You check a draft against the source material that its author had. Find claims that the sources do not support:
figures, dates, names, quotations and statements about what somebody did or said. What follows from the sources, general
knowledge, headings and the author's own recommendations are no findings. When a source may have been cut off, do not
report what could stand in the missing part.
Answer with one JSON object and nothing else:
{"unsupported": [{"excerpt": "words copied from the draft", "reason": "what the sources say or lack"}]}
An empty list means that everything is supported.`;

export const renderCriticSources = (sources: readonly CriticSource[]): string =>
  sources
    .slice(0, CRITIC_MAX_SOURCES)
    .map(({ title, url, content }, index) => {
      const address = url || '(no url)';
      const header = title ? `${title} — ${address}` : address;
      return `### Source ${index + 1}: ${header}\n${(content ?? '').slice(0, CRITIC_SOURCE_CHAR_CAP)}`;
    })
    .join('\n\n');

export interface CriticSource {
  title?: string | null;
  url?: string | null;
  content?: string | null;
}

/**
 * What the sources of a draft don't bear out. Fails when it could not be checked; the caller goes on without the check.
 * `isPrivate`: only the private route's model may read the draft.
 */
export async function criticCall(
  draft: string,
  sources: readonly CriticSource[],
  workspaceId?: string,
  isPrivate = false,
): Promise<{ unsupported: { excerpt: string; reason: string }[] }> {
  const model = resolveModelForTask('finalization_critic', {
    ...(workspaceId && { workspaceId }),
    modelOverride: isPrivate ? TAVRIN_PRIVATE : null,
  });
  if (!model) {
    log.warn('Critic unavailable — no provider/model resolved');
    throw new Error('Critic unavailable — no provider/model resolved for the finalization critic');
  }
  // Stands before the `try`, so a refused budget is logged once as skipped and not a second time
  // as a failed call.
  if (workspaceId) requireBudget(workspaceId);
  try {
    const { text } = await askModel({
      model,
      systemPrompt: SYSTEM_PROMPT,
      content: [
        describeToday(new Date()),
        '',
        '## Source material available to the author',
        renderCriticSources(sources),
        '',
        '## Draft artifact',
        draft.slice(0, MAX_DRAFT_CHARS),
      ].join('\n'),
      signal: AbortSignal.timeout(TIMEOUT_MS),
      workspaceId,
      usageType: 'finalization_critic',
    });
    // Inside the `try`, because `readFindings` throws on broken JSON, which is to be logged and
    // passed on like a failed call.
    return { unsupported: readFindings(text) };
  } catch (err) {
    log.warn({ err }, 'Critic call failed — fail-open');
    throw err;
  }
}

function requireBudget(workspaceId: string): void {
  try {
    checkMonthlyBudget(workspaceId);
  } catch (err) {
    log.info({ err, workspaceId }, 'Critic skipped — budget');
    throw err;
  }
}

function readFindings(reply: string): { excerpt: string; reason: string }[] {
  const json = reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1);
  // Both tests are needed. For "a }" the slice runs from -1 to 3 and yields "}", which is not
  // empty although no object was opened; for "{ a" it runs to 0 and is empty.
  if (!reply.includes('{') || !json) {
    log.warn('Critic returned non-JSON response');
    return [];
  }
  const answer: unknown = JSON.parse(json);
  const findings: unknown[] = isRecord(answer) && Array.isArray(answer.unsupported) ? answer.unsupported : [];
  // Entries that are no objects are dropped, while a missing or wrongly typed field becomes an
  // empty string and its finding stays.
  return findings.filter(isRecord).map(({ excerpt, reason }) => ({
    excerpt: typeof excerpt === 'string' ? excerpt : '',
    reason: typeof reason === 'string' ? reason : '',
  }));
}
