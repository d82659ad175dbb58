import type { Content, GenerateContentParameters, Part } from '@google/genai';
import { isRecord } from '../../isRecord.ts';
import type { LlmMessage, LlmStreamRequest } from '../types.ts';
import type { WireToolNames } from '../wireToolNames.ts';
import { geminiReplaySignature } from './geminiReplaySignature.ts';

export function buildGoogleRequest(
  { model, systemPrompt, messages, tools = [], signal }: LlmStreamRequest,
  names: WireToolNames,
): GenerateContentParameters {
  return {
    model,
    contents: messages.map((message): Content => ({
      role: message.role === 'assistant' ? 'model' : 'user',
      parts: toParts(message, model, names),
    })),
    config: {
      abortSignal: signal,
      ...(systemPrompt && { systemInstruction: systemPrompt }),
      ...(tools.length > 0 && {
        tools: [
          {
            functionDeclarations: tools.map(({ name, description, inputSchema }) => ({
              name: names.toWire(name),
              description,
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
  model: string,
  names: WireToolNames,
): Part[] {
  if (role === 'assistant' && toolCalls.length > 0) {
    return [
      ...(content ? [{ text: content }] : []),
      ...toolCalls.map(({ name, input }, index) => {
        const thoughtSignature = geminiReplaySignature(model, toolCalls, index);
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

/** Gemini takes nothing but an object, and tools also answer with lists, numbers and text. */
function toResponse(result: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(result);
    return isRecord(value) ? value : { result: value };
  } catch {
    return { result };
  }
}
