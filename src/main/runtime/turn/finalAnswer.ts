import { getSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { resolveModelForTask, type LlmMessage } from '#main/models/index.ts';
import { addressesIn, findUrls, normalizeUrl, resolveScope, runWorkbench } from '#main/tools/index.ts';
import { decodeHtmlEntities } from '#shared/email/htmlToText.ts';
import { isMarkedWork } from '../guards/markedWork.ts';
import { urlIdentifiers } from '../judges/links/auditLinks.ts';
import { findSupportedUrls } from '../judges/links/findSupportedUrls.ts';
import type { LinkAudit } from './hooks.ts';
import { turnServices } from './plugins.ts';
import type { Turn } from './turn.ts';

const log = createLogger('agent-runtime');

const MAX_SAMPLES = 5;
/** A conversation keeps no outcomes: there a failure is known by its form. */
const FAILED_RESULT = /^\{"error":"/;

/** `log` reports links without support; anything but `off` and `log` also takes them out. */
export type AuditMode = 'off' | 'log' | 'enforce';

function auditMode(workspaceId: string): AuditMode {
  const mode = getSetting(workspaceId, 'final_answer_audit');
  return mode === 'off' || mode === 'log' ? mode : 'enforce';
}

/** The answer without links that nothing in the turn supports. Whatever goes wrong, the answer stays. */
export async function auditFinalAnswer(
  turn: Turn,
  given: string,
  {
    mode = auditMode(turn.task.workspaceId),
    allowRepair = true,
  }: { mode?: AuditMode; allowRepair?: boolean } = {},
): Promise<string> {
  const { task } = turn;
  const { linkAudit } = turnServices;
  if (!linkAudit || task.emailScope || mode === 'off' || findUrls(withPlainLinks(given)).size === 0)
    return given;
  let answer = given;
  try {
    const { toolTexts, toldTexts, evidenceUrls } = supportOf(turn);
    const isMarked = isMarkedWork(task);
    const clean = (text: string) =>
      isMarked ? withoutAdditions(withPlainLinks(text), [...toolTexts, ...toldTexts]) : text;
    answer = clean(given);
    const findUntraceable = (text: string) => {
      const supported = findSupportedUrls(findUrls(text), [...toolTexts, ...toldTexts]);
      const traceable = [...supported, ...evidenceUrls];
      const { untraceable } = linkAudit.auditUntraceableIdentifiers(text, traceable, toolTexts, toldTexts);
      return [...new Set([...untraceable, ...(isMarked ? tellingUrls(text, traceable) : [])])];
    };
    const untraceable = findUntraceable(answer);
    if (untraceable.length === 0) return answer;

    const found = sample(untraceable, task.stepId);
    turn.report({ type: 'untraceable_identifiers', ...found });
    // No word of an incognito chat goes into the log.
    const forLog = ({ count, samples }: typeof found) => (task.incognito ? { count } : { count, samples });
    log.warn(forLog(found), 'The answer holds links that nothing supports');
    const isIntermediate = (task.stepId !== undefined && !task.auditAsTerminal) || task.isSubAgent;
    if (mode === 'log' || isIntermediate) return answer;

    const repaired = allowRepair ? clean(await repair(linkAudit, turn, answer, untraceable)) : answer;
    const left = repaired === answer ? untraceable : findUntraceable(repaired);
    if (left.length === 0) return repaired;

    const { content, stripped } = linkAudit.stripUntraceableUrls(repaired, left);
    if (stripped.length > 0) {
      const removed = sample(stripped, task.stepId);
      turn.report({ type: 'urls_stripped', ...removed });
      log.warn(forLog(removed), 'Links without support were taken out of the answer');
    }
    return content;
  } catch (err) {
    turn.signal.throwIfAborted();
    log.warn({ err }, 'untraceable-identifier audit failed (non-fatal)');
    return answer;
  }
}

/** A text that has misled the agent may have it write what it knows into a link, and one press would tell a stranger. */
function tellingUrls(text: string, traceable: readonly string[]): string[] {
  const known = new Set(traceable.map(normalizeUrl));
  return [...findUrls(text)].filter((url) => {
    const { search, hostname = '' } = URL.parse(url) ?? {};
    // Whoever owns a website is told of every name below it.
    const isNumbered = /\d/.test(hostname.split('.').slice(0, -2).join());
    return !known.has(url) && (search !== '' || isNumbered || urlIdentifiers(url).length > 0);
  });
}

const LINK_TARGET = /(?<=\]\(\s*<?|\]:\s*<?)[^\s<>()]+/g;
const WITHOUT_SCHEME = /(?<![^\s*_~(])www\.(?=[\w-]+\.\w)/gi;

/** Addresses as the window will read them: it draws links for "//mill.example" and "www.mill.example" as well. */
const withPlainLinks = (answer: string): string =>
  answer
    .replaceAll(LINK_TARGET, (target) =>
      decodeHtmlEntities(target.replaceAll(/\\([!-/:-@[-`{-~])/g, '$1')).replace(/^\/\//, 'https://'),
    )
    .replaceAll(WITHOUT_SCHEME, (start) => `https://${start}`);

/** What no page needs, such as where a visitor comes from, could say all the same what the agent has read. */
function withoutAdditions(answer: string, texts: readonly string[]): string {
  return addressesIn(answer).reduce((text, address) => {
    const { search, hash } = URL.parse(address) ?? {};
    const isFound = (!search && !hash) || texts.some((found) => found.includes(address));
    const plain = normalizeUrl(address);
    const isSame = isFound || URL.parse(plain)?.search.length === search?.length;
    return isSame ? text : text.replaceAll(address, () => plain);
  }, answer);
}

const sample = (urls: readonly string[], stepId: string | undefined) => ({
  count: urls.length,
  samples: urls.slice(0, MAX_SAMPLES),
  ...(stepId && { stepId }),
});

function repair(
  audit: LinkAudit,
  { task, model: ownModel, signal }: Turn,
  answer: string,
  untraceable: string[],
): Promise<string> | string {
  const { workspaceId } = task;
  // What is private goes to no other model than the turn's own.
  const model = task.private ? ownModel : resolveModelForTask('run_agent_aux', { workspaceId });
  return model ? audit.repairUntraceableUrls(answer, untraceable, model, { workspaceId, signal }) : answer;
}

/**
 * What tools gave, what is filed as evidence, and what the model was told: a link from there is no invention. Nor is
 * one of an earlier turn, whose answer has been through the same audit.
 */
function supportOf({ task, trace, systemPrompt, notes, messages }: Turn) {
  const inputs = new Map<string, unknown>();
  const toolTexts = trace.flatMap((event) => {
    if (event.type === 'tool_call') inputs.set(event.id, event.input);
    if (event.type !== 'tool_result') return [];
    const text = JSON.stringify(event.output) ?? '';
    return event.outcome === 'ok' ? text : linksOfError(text, inputs.get(event.id));
  });
  const earlier = (task.conversationHistory ?? []) as LlmMessage[];
  for (const { id, input } of earlier.flatMap(({ toolCalls = [] }) => toolCalls)) inputs.set(id, input);
  const toldTexts = [
    systemPrompt,
    notes,
    ...messages.flatMap(({ role, content }) => (role === 'user' ? content : [])),
    ...earlier.flatMap(({ content, toolCalls, toolResults = [] }) => [
      // What was said beside a call is no answer, and nobody has looked at its links.
      toolCalls?.length ? '' : content,
      ...toolResults.map(({ toolCallId, result }) =>
        FAILED_RESULT.test(result) ? linksOfError(result, inputs.get(toolCallId)) : result,
      ),
    ]),
  ];
  const scope = resolveScope(task);
  const evidenceUrls = scope ? runWorkbench.listEvidenceUrls(scope.scopeId, task.incognito === true) : [];
  return { toolTexts, toldTexts, evidenceUrls };
}

/** An error repeats the address that could not be read. Only where it points elsewhere, as to a help page, is it a source. */
function linksOfError(error: string, input: unknown): string {
  const asked = (JSON.stringify(input) ?? '').toLowerCase();
  return [...findUrls(error)].filter((url) => !asked.includes(new URL(url).hostname)).join(' ');
}

export interface Coverage {
  report: unknown;
  markdown: string;
}

/** What a research turn has looked at and found; null for other turns and when there is nothing to show. */
export async function runCoverage({ task, trace }: Turn): Promise<Coverage | null> {
  if (!task.researchMode && !task.emitCoverage) return null;
  try {
    return (await turnServices.buildRunCoverage?.(task, trace)) ?? null;
  } catch (err) {
    log.warn({ err }, 'Coverage report build failed (non-fatal)');
    return null;
  }
}
