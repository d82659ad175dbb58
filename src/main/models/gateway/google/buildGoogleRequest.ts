import type { Content, GenerateContentParameters, Part } from '@google/genai';
import { isRecord } from '#shared/isRecord.ts';
import { modelWireId } from '#shared/schemas/modelCatalog.ts';
import type { LlmMessage, LlmStreamRequest, LlmToolCall } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';
import { toWireTools } from '../wireTools.ts';

/** What Gemini takes in place of a signature for a call that it did not make itself. */
const NO_SIGNATURE = 'skip_thought_signature_validator';

const BASE64 = /^[A-Za-z0-9+/_=-]+$/;

export function buildGoogleRequest(
  { model, systemPrompt, messages, tools = [], signal }: LlmStreamRequest,
  names: WireToolNames,
): GenerateContentParameters {
  return {
    model: modelWireId(model),
    contents: messages.map((message): Content => ({
      role: message.role === 'assistant' ? 'model' : 'user',
      parts: toParts(message, names),
    })),
    config: {
      abortSignal: signal,
      ...(systemPrompt && { systemInstruction: systemPrompt }),
      ...(tools.length > 0 && {
        tools: [
          {
            functionDeclarations: toWireTools(tools, names).map(({ inputSchema, ...tool }) => ({
              ...tool,
              parametersJsonSchema: inputSchema,
            })),
          },
        ],
      }),
    },
  };
}

function toParts(
  { role, content, toolCalls = [], toolResults = [] }: LlmMessage,
  names: WireToolNames,
): Part[] {
  if (role === 'assistant' && toolCalls.length > 0) {
    return [
      ...(content ? [{ text: content }] : []),
      ...toolCalls.map(({ name, input }, index) => {
        const thoughtSignature = geminiReplaySignature(toolCalls, index);
        return {
          functionCall: { name: names.toWire(name), args: input },
          ...(thoughtSignature && { thoughtSignature }),
        };
      }),
    ];
  }
  if (toolResults.length > 0) {
    return toolResults.map(({ toolName, result }) => ({
      functionResponse: { name: names.toWire(toolName), response: toResponse(result) },
    }));
  }
  return [{ text: content }];
}

/** The thought signature to send with one call of a replayed answer. */
function geminiReplaySignature(toolCalls: readonly LlmToolCall[], index: number): string | undefined {
  const signature = toolCalls[index]?.signature;
  // Other vendors' signatures are no base64.
  if (signature && BASE64.test(signature)) return signature;
  // The first call of an answer must carry one.
  return index === 0 ? NO_SIGNATURE : undefined;
}

/** Gemini takes nothing but an object, and tools also answer with lists, numbers and text. */
function toResponse(result: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(result);
    return isRecord(value) ? value : { result: value };
  } catch {
    return { result };
  }
}
