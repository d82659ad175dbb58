/*
 * Translates a vendor-neutral request into the parameters of a streaming Anthropic call. Tools and
 * messages are converted first, because the thinking budget depends on the converted messages and
 * the cache marks on the size of the tools and system prompt. Reasoning from earlier tool calls is
 * restored from their signatures, and whether it is there can decide if thinking may be switched
 * on again.
 */
import type Anthropic from '@anthropic-ai/sdk';
import { modelAcceptsSampling, modelThinkingApi, modelThinksUnasked } from '#shared/schemas/modelCatalog.ts';
import { anthropicThinkingParams } from '../../catalog/anthropicThinkingParams.ts';
import { isRepeated } from '../isRepeated.ts';
import type { LlmImage, LlmMessage, LlmStreamRequest, LlmToolResult } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';
import { toWireTools } from '../wireTools.ts';
import { withUniqueCallIds } from '../withUniqueCallIds.ts';
import { CACHE_CONTROL, cacheMessageBreakpoint } from './promptCache.ts';
import { thinkingFrom } from './replayedThinking.ts';

type Block = Anthropic.ContentBlockParam;

const DEFAULT_MAX_TOKENS = 8192;
const MIN_THINKING_BUDGET = 1024;
/** Left to a model that thinks a little whatever it is told: most caps are smaller than that. */
const UNASKED_THINKING_TOKENS = 4096;

export function buildAnthropicRequest(
  request: LlmStreamRequest,
  names: WireToolNames,
): Anthropic.MessageCreateParamsStreaming {
  const { model, systemPrompt = '', temperature } = request;
  const tools = toWireTools(request.tools ?? [], names);
  const messages = toMessages(request, names);
  // Null means that no thinking was asked for or that it can't start here. Otherwise the budget is
  // added to the cap: 500 tokens for the answer and a budget of 300, raised to 1024, send 1524.
  const budget = thinkingBudget(request, messages);
  const unasked = modelThinksUnasked(model) === 'always' ? UNASKED_THINKING_TOKENS : 0;
  // Undefined leaves the whole request without cache marks; JSON drops the undefined fields.
  const mark = isRepeated(request) ? CACHE_CONTROL : undefined;
  // With a mark, the last tool, the system prompt and at most two messages carry one. That makes
  // four, the most that the vendor accepts.
  return {
    model,
    stream: true,
    // The vendor counts reasoning towards the cap, the caller's cap is meant for the answer.
    max_tokens: (request.maxTokens ?? DEFAULT_MAX_TOKENS) + (budget ?? unasked),
    messages: mark
      ? cacheMessageBreakpoint(messages, model, JSON.stringify(tools).length + systemPrompt.length)
      : messages,
    ...(systemPrompt.trim() && { system: [{ type: 'text', text: systemPrompt, cache_control: mark }] }),
    ...(tools.length > 0 && {
      tools: tools.map(({ inputSchema, ...tool }, index) => ({
        ...tool,
        input_schema: { type: 'object' as const, ...inputSchema },
        cache_control: index === tools.length - 1 ? mark : undefined,
      })),
    }),
    ...anthropicThinkingParams(model, budget),
    // Reasoning and a temperature exclude each other.
    ...(temperature !== undefined && budget === null && modelAcceptsSampling(model) && { temperature }),
  };
}

/** Messages that come out empty are left out: the vendor refuses them. */
function toMessages(request: LlmStreamRequest, names: WireToolNames): Anthropic.MessageParam[] {
  const { model, messages, images = [] } = request;
  // This index is compared with positions in the list from withUniqueCallIds, so that function
  // must keep the number and order of messages.
  const lastOfUser = messages.findLastIndex(({ role }) => role === 'user');
  return withUniqueCallIds(messages).flatMap((message, index): Anthropic.MessageParam[] => {
    const content = message.toolResults?.length
      ? message.toolResults.map(toResultBlock)
      : toBlocks(message, model, names);
    // Pictures are added before the check for emptiness, so a message with pictures but no text is
    // still sent.
    if (index === lastOfUser) content.push(...images.map(toImageBlock));
    return content.length > 0 ? [{ role: message.role, content }] : [];
  });
}

function toBlocks({ content, toolCalls = [] }: LlmMessage, model: string, names: WireToolNames): Block[] {
  const blocks: Block[] = content.trim() ? [{ type: 'text', text: content }] : [];
  // Thinking a and b, text T and calls A and B come out as a, T, A, b, B. Each call keeps its own
  // reasoning directly before it, except that the first one's also precedes the text.
  for (const [index, { id, name, input, signature }] of toolCalls.entries()) {
    const thinking = thinkingFrom(signature, model);
    // What was thought first comes before the text that it led to.
    if (index === 0) blocks.unshift(...thinking);
    else blocks.push(...thinking);
    blocks.push({ type: 'tool_use', id, name: names.toWire(name), input });
  }
  return blocks;
}

function toResultBlock({ toolCallId, result }: LlmToolResult): Block {
  return { type: 'tool_result', tool_use_id: toolCallId, content: result };
}

/** The gateway has checked the media type. */
function toImageBlock({ mimeType, base64 }: LlmImage): Block {
  return {
    type: 'image',
    source: {
      type: 'base64',
      media_type: mimeType as Anthropic.Base64ImageSource['media_type'],
      data: base64,
    },
  };
}

/** Null without thinking. */
function thinkingBudget({ model, thinking }: LlmStreamRequest, messages: Anthropic.MessageParam[]) {
  if (!thinking) return null;
  // Only models with a fixed budget are held back here. The others get their budget in the middle
  // of a turn too.
  if (modelThinkingApi(model) === 'budget_tokens' && isInTurnWithoutThinking(messages)) return null;
  // The vendor refuses budgets under 1024 tokens, so smaller ones are raised.
  return Math.max(thinking.budgetTokens, MIN_THINKING_BUDGET);
}

/** Models with a fixed budget refuse to start thinking between the tool calls of one turn. */
function isInTurnWithoutThinking(messages: Anthropic.MessageParam[]): boolean {
  // A turn begins with the last user message that holds no tool result. Messages with results
  // continue the turn, even when pictures were added to them. If there is no such message, the
  // search below starts at the first one.
  const question = messages.findLastIndex(
    ({ role, content }) =>
      role === 'user' && typeof content !== 'string' && !content.some(({ type }) => type === 'tool_result'),
  );
  const firstAnswer = messages.slice(question + 1).find(({ role }) => role === 'assistant');
  if (!firstAnswer || typeof firstAnswer.content === 'string') return false;
  // The first block tells, because toBlocks puts the first call's reasoning in front. If that
  // reasoning came from another model, thinkingFrom gave nothing, and the turn counts as one
  // without thinking.
  const [firstBlock] = firstAnswer.content;
  return firstBlock?.type !== 'thinking' && firstBlock?.type !== 'redacted_thinking';
}
