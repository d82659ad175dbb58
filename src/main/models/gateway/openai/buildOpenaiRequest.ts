import type OpenAI from 'openai';
import {
  modelAcceptsSampling,
  modelMaxTokensParam,
  modelReasoningEffortNone,
} from '#shared/schemas/modelCatalog.ts';
import type { LlmMessage, LlmStreamRequest } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';
import { withUniqueCallIds } from '../withUniqueCallIds.ts';

type Message = OpenAI.ChatCompletionMessageParam;

const DEFAULT_MAX_TOKENS = 8192;

export function buildOpenaiRequest(
  request: LlmStreamRequest,
  names: WireToolNames,
): OpenAI.ChatCompletionCreateParamsStreaming {
  const { model, systemPrompt, messages, tools = [], maxTokens, temperature } = request;
  return {
    model,
    messages: [
      ...(systemPrompt ? [{ role: 'system' as const, content: systemPrompt }] : []),
      ...withUniqueCallIds(messages).flatMap((message) => toMessages(message, names)),
    ],
    [modelMaxTokensParam(model)]: maxTokens ?? DEFAULT_MAX_TOKENS,
    ...(temperature !== undefined && modelAcceptsSampling(model) && { temperature }),
    stream: true,
    stream_options: { include_usage: true },
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, inputSchema }) => ({
        type: 'function' as const,
        function: {
          name: names.toWire(name),
          description,
          // An object schema that names no properties is refused.
          parameters: { type: 'object', properties: {}, ...inputSchema },
        },
      })),
      tool_choice: 'auto' as const,
    }),
    ...(modelReasoningEffortNone(model) && { reasoning_effort: 'none' as const }),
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
    return toolResults.map(({ toolCallId, result }) => ({
      role: 'tool',
      tool_call_id: toolCallId,
      content: result,
    }));
  }
  return [{ role, content }];
}
