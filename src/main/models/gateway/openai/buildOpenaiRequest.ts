/*
 * Translates a request of the gateway into the body of a streaming chat completion. The system
 * prompt comes first, then the conversation, in which one message can turn into several. Tool
 * names go through `names` both in the offered tools and in past calls, so that the model sees one
 * spelling throughout.
 */
import type OpenAI from 'openai';
import {
  modelAcceptsSampling,
  modelMaxTokensParam,
  modelReasoningEffortNone,
  modelTakesCacheBreakpoints,
} from '#shared/schemas/modelCatalog.ts';
import { isRepeated } from '../isRepeated.ts';
import type { LlmMessage, LlmStreamRequest } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';
import { toWireTools } from '../wireTools.ts';
import { withUniqueCallIds } from '../withUniqueCallIds.ts';

type Message = OpenAI.ChatCompletionMessageParam;

const DEFAULT_MAX_TOKENS = 8192;
/** More are refused. Callers name the most important ones first. */
const MAX_TOOLS = 128;

export function buildOpenaiRequest(
  request: LlmStreamRequest,
  names: WireToolNames,
): OpenAI.ChatCompletionCreateParamsStreaming {
  const { model, systemPrompt, messages, tools = [], maxTokens, temperature } = request;
  // Fields that do not apply are left out instead of being sent empty. A temperature of 0 still
  // counts as given, and of 130 tools the last two are dropped.
  return {
    model,
    messages: [
      ...(systemPrompt ? [toSystemMessage(request, systemPrompt)] : []),
      ...withUniqueCallIds(messages).flatMap((message) => toMessages(message, names)),
    ],
    [modelMaxTokensParam(model)]: maxTokens ?? DEFAULT_MAX_TOKENS,
    ...(temperature !== undefined && modelAcceptsSampling(model) && { temperature }),
    stream: true,
    stream_options: { include_usage: true },
    ...(tools.length > 0 && {
      tools: toWireTools(tools.slice(0, MAX_TOOLS), names).map(({ inputSchema, ...tool }) => ({
        type: 'function' as const,
        function: { ...tool, parameters: inputSchema },
      })),
      tool_choice: 'auto' as const,
    }),
    ...(modelReasoningEffortNone(model) && { reasoning_effort: 'none' as const }),
  };
}

/** Other conversations begin with the same tools and the same prompt, but the vendor itself looks only at their ends. */
function toSystemMessage(request: LlmStreamRequest, text: string): OpenAI.ChatCompletionSystemMessageParam {
  // A plain string suffices unless the call is likely to be repeated and the model takes
  // breakpoints. Without tools, three messages stay plain and a fourth makes the call count as
  // repeated.
  if (!isRepeated(request) || !modelTakesCacheBreakpoints(request.model)) {
    return { role: 'system', content: text };
  }
  return {
    role: 'system',
    content: [{ type: 'text', text, prompt_cache_breakpoint: { mode: 'explicit' } }],
  };
}

function toMessages(
  { role, content, toolCalls = [], toolResults = [] }: LlmMessage,
  names: WireToolNames,
): Message[] {
  if (role === 'assistant' && toolCalls.length > 0) {
    return [
      {
        role,
        content: content || null,
        tool_calls: toolCalls.map(({ id, name, input }) => ({
          id,
          type: 'function',
          function: { name: names.toWire(name), arguments: JSON.stringify(input) },
        })),
      },
    ];
  }
  if (toolResults.length > 0) {
    // Each result needs a message of its own, tied to its call by the id alone. This relies on
    // `withUniqueCallIds` having run before, since two calls with one id could not be told apart.
    return toolResults.map(({ toolCallId, result }) => ({
      role: 'tool',
      tool_call_id: toolCallId,
      content: result,
    }));
  }
  return [{ role, content }];
}
