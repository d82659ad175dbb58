import { EventEmitter, on } from 'node:events';
import { inputGates } from '#main/contracts/inputGates.ts';
import { streamModelTurn } from '#main/documents/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  explainModelFailure,
  isKeyFailure,
  resolveModelForTask,
  retryWithBackoff,
  type LlmMessage,
  type LlmToolCall,
  type LlmToolResult,
} from '#main/models/index.ts';
import { fetchWeb } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ConciergeInput, ConciergeProgress, ConciergeProposal } from '#shared/onboarding/index.ts';
import { finalizeProposal, tryParseProposal } from './finalizeProposal.ts';
import { gatherInboxContext } from './gatherInboxContext.ts';
import { buildSystemPrompt, buildUserPrompt, MAX_FETCH_CALLS } from './prompts.ts';

const log = createLogger('concierge');

const MAX_TOOL_ITERATIONS = 8;
const MAX_OUTPUT_TOKENS = 4096;

export class ConciergeError extends Error {
  override readonly name = 'ConciergeError';
  readonly code: 'no_model' | 'model_failed' | 'invalid_output';

  constructor(code: ConciergeError['code'], message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

const conciergeProgressBus = new EventEmitter().setMaxListeners(20);

const emitProgress = (correlationId: string, event: ConciergeProgress) =>
  void conciergeProgressBus.emit(`concierge:${correlationId}`, event);

export async function* followConciergeProgress(correlationId: string, signal?: AbortSignal) {
  try {
    for await (const [event] of on(conciergeProgressBus, `concierge:${correlationId}`, { signal }))
      yield event as ConciergeProgress;
  } catch (error) {
    if (!signal?.aborted) throw error;
  }
}

export async function runConciergeProposal(
  input: ConciergeInput,
  { correlationId }: { correlationId: string },
): Promise<ConciergeProposal> {
  const { workspaceId, connectedSources } = input;
  const model = resolveModelForTask('artifact_generate', { workspaceId });
  if (!model) {
    throw new ConciergeError('no_model', 'No AI provider is connected yet. Add an API key, then continue.');
  }
  const tell = (event: ConciergeProgress) => emitProgress(correlationId, event);
  if (connectedSources?.gmail || connectedSources?.outlook)
    tell({ type: 'phase', phase: 'inbox', message: 'Looking at your recent mail' });
  const inbox = await gatherInboxContext(connectedSources);
  const messages: LlmMessage[] = [{ role: 'user', content: buildUserPrompt(input, inbox) }];
  const read = pageReader(input, inbox !== undefined, tell);
  let problem: string | undefined;

  tell({ type: 'phase', phase: 'thinking', message: 'Putting your starter kit together' });
  for (let pass = 0; pass < MAX_TOOL_ITERATIONS; pass++) {
    const { text, calls } = await runOnePass(model, workspaceId, messages);
    if (calls.length > 0) {
      const toolResults: LlmToolResult[] = [];
      for (const call of calls)
        toolResults.push({
          toolCallId: call.id,
          toolName: call.name,
          result: JSON.stringify(await read(call)),
        });
      messages.push(
        { role: 'assistant', content: '', toolCalls: calls },
        { role: 'user', content: '', toolResults },
      );
      continue;
    }
    const parsed = tryParseProposal(text);
    if (parsed.ok) return finalizeProposal(parsed.value, input);
    const wasRepair = problem !== undefined;
    problem = parsed.error;
    if (wasRepair) break;
    tell({ type: 'phase', phase: 'checking', message: 'Going over the draft once more' });
    messages.push(
      { role: 'assistant', content: text.trim() || '(no answer)' },
      { role: 'user', content: `${problem}\nAnswer again with the corrected JSON object and nothing else.` },
    );
  }
  log.warn({ model, problem }, 'The concierge came to no proposal');
  throw new ConciergeError(
    'invalid_output',
    "The AI's answer could not be made into a starter kit. Your answers are kept. Continue to try again.",
    problem,
  );
}

async function runOnePass(model: string, workspaceId: string, messages: LlmMessage[]) {
  const { name, description, inputSchema } = fetchWeb;
  const options = {
    model,
    workspaceId,
    usageType: 'onboarding',
    systemPrompt: buildSystemPrompt(),
    tools: [{ name, description, inputSchema }],
    maxTokens: MAX_OUTPUT_TOKENS,
  };
  const attempt = () => streamModelTurn(options, messages, { spentUsd: 0 }, { text: '', calls: [] });
  try {
    return await retryWithBackoff(attempt, 'onboarding concierge');
  } catch (error) {
    const message = isKeyFailure(error)
      ? 'The AI provider refused your API key. Paste it again, then continue.'
      : (explainModelFailure(error) ??
        'The AI provider did not answer. Your answers are kept. Continue to try again.');
    throw new ConciergeError('model_failed', message, error);
  }
}

/** Answers the model's calls for one proposal. */
function pageReader(input: ConciergeInput, hasReadMail: boolean, tell: (event: ConciergeProgress) => void) {
  let fetches = 0;
  return async ({ name, input: args }: LlmToolCall): Promise<unknown> => {
    if (name !== fetchWeb.name) return { error: 'The only tool is fetch_web.' };
    if (fetches >= MAX_FETCH_CALLS)
      return { error: 'No more pages can be read. Return the JSON proposal now.' };
    const url = typeof args.url === 'string' ? args.url : '';
    // A message could talk the model into carrying the others off in an address.
    if (hasReadMail && !isNamedByOwner(url, input))
      return { error: 'Only a website that the owner has named can be read. Go on without this one.' };
    fetches++;
    tell({ type: 'fetching', url });
    const result = await runFetchWeb(url, input.workspaceId);
    const { error, contentChars, content } = isRecord(result) ? result : {};
    const chars = typeof content === 'string' ? content.length : Number(contentChars ?? 0);
    tell({
      type: 'fetched',
      url,
      ...(typeof error === 'string' ? { ok: false, error } : { ok: true, chars }),
    });
    return result;
  };
}

const bareHost = (host: string) => host.replace(/^www\./, '');

function isNamedByOwner(url: string, { contextInput = '', missionIntent }: ConciergeInput): boolean {
  const named = `${contextInput} ${missionIntent}`.toLowerCase().match(/[\w-]+(?:\.[\w-]+)+/g) ?? [];
  return named.map(bareHost).includes(bareHost(URL.parse(url)?.hostname ?? ''));
}

const runFetchWeb = async (url: string, workspaceId: string): Promise<unknown> =>
  fetchWeb.execute(
    { url },
    {
      workspaceId,
      task: { type: 'chat', workspaceId, agentId: 'onboarding-concierge', userMessage: '' },
      emit: () => {},
      trace: [],
      inputGate: inputGates,
      onCall: [],
      takeUp: () => [],
      toolCallName: fetchWeb.name,
      createdArtifacts: new Map(),
      verifierAttempts: new Map(),
    },
  );
