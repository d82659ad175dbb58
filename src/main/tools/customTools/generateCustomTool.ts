/*
 * Streams a model's proposal for a custom tool and reports progress while the text grows. The text
 * is parsed once the stream has ended and is checked against ToolDefinitionSchema, so a tool is
 * handed on only in that shape. The last event is either ready or error, except that an abort by
 * the caller ends the events without one. Token usage is recorded in every case where the model
 * reported some.
 */
import { z } from 'zod';
import {
  llmGateway,
  parseJsonLenient,
  recordGenerationUsage,
  resolveModelForTask,
  type LlmUsage,
} from '#main/models/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ToolParametersSchema } from './toolParameters.ts';

const log = createLogger('custom-tools');

const TIMEOUT_MS = 120_000;

/**
 * The keys have to match those that the prompt asks for. The prompt always wants sampleArgs, but a
 * proposal without them still passes.
 */
export const ToolDefinitionSchema = z.object({
  name: z.string().trim().min(1),
  description: z.string(),
  inputSchema: ToolParametersSchema,
  code: z.string().trim().min(1),
  sampleArgs: z.record(z.string(), z.unknown()).optional(),
});
export type ProposedTool = z.infer<typeof ToolDefinitionSchema>;

/**
 * Trimmed before it is measured, so spaces don't help to reach five characters. The generator
 * doesn't check its input itself; that is up to the caller.
 */
export const ToolGenerateStreamInputSchema = z.object({
  intent: z.string().trim().min(5, 'Describe the tool in a few more words.'),
  workspaceId: z.string(),
});

export type ToolGenerationEvent =
  /** How much of the proposal is written. */
  | { type: 'generating'; characters: number }
  | { type: 'ready'; tool: ProposedTool }
  | { type: 'error'; message: string };

/** Turns the owner's description of a small computation into a tool for review. Nothing is stored. */
export async function* generateCustomTool(
  { intent, workspaceId }: z.infer<typeof ToolGenerateStreamInputSchema>,
  signal?: AbortSignal,
): AsyncGenerator<ToolGenerationEvent> {
  const model = resolveModelForTask('artifact_generate', { workspaceId });
  if (!model) {
    yield { type: 'error', message: 'No AI model is available. Add an API key in Settings or sign in.' };
    return;
  }
  let text = '';
  let usage: LlmUsage | undefined;
  try {
    const timeout = AbortSignal.timeout(TIMEOUT_MS);
    // The request ends at the caller's abort or at the timeout, whichever comes first.
    const request = {
      model,
      systemPrompt: buildToolGenerationPrompt(),
      messages: [{ role: 'user' as const, content: intent }],
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
      // Keeps the usage of a stream that breaks off, which would otherwise go unrecorded.
      onUnfinished: (soFar: LlmUsage) => void (usage = soFar),
    };
    yield { type: 'generating', characters: 0 };
    for await (const chunk of llmGateway.stream(request)) {
      // Replaces the earlier figure and doesn't add to it.
      if (chunk.type === 'usage') usage = chunk;
      if (chunk.type !== 'token') continue;
      text += chunk.content;
      yield { type: 'generating', characters: text.length };
    }
  } catch (err) {
    // Tells the two ways of stopping apart: a timeout leaves the caller's signal untouched and is
    // reported as an error.
    if (signal?.aborted) return;
    log.warn({ err, model }, 'Generation of a custom tool failed');
    yield { type: 'error', message: err instanceof Error ? err.message : String(err) };
    return;
  } finally {
    // Runs before the text is parsed, so a reply that yields no tool is counted too. It also runs
    // when the consumer stops listening halfway.
    if (usage) {
      const { inputTokens, outputTokens } = usage;
      recordGenerationUsage(workspaceId, model, inputTokens, outputTokens, 'custom_tool_generate');
    }
  }
  // Text without usable JSON and JSON of the wrong shape both leave data undefined and end in the
  // same message.
  const { data } = ToolDefinitionSchema.safeParse(parseJsonLenient(text).value);
  yield data
    ? { type: 'ready', tool: data }
    : { type: 'error', message: 'The model gave no usable tool. Describe it in other words and try again.' };
}

/**
 * May stand below the generator, whose body runs only after the module has loaded.
 */
const buildToolGenerationPrompt =
  (): string => `You write custom tools in JavaScript for AI agents. The owner of a small business describes a small computation in plain language, and you turn it into one tool definition.

Return ONLY valid JSON matching this schema:
{
  "name": "Concise verb-noun name of 2 to 5 words, such as \\"Calculate Profit Margin\\", \\"Format Phone Number\\" or \\"Split Invoice Lines\\"",
  "description": "One or two sentences: when and why an agent should use this tool",
  "inputSchema": {
    "type": "object",
    "properties": {
      "parameterName": { "type": "string | number | boolean | array | object", "description": "What it is" }
    },
    "required": ["parameterName"]
  },
  "code": "The body of a function that receives the object args and must return a result",
  "sampleArgs": { "parameterName": "An example value" }
}

Rules:
- The code receives a single \`args\` parameter that holds the input properties.
- The code MUST use 'return' to produce output.
- No imports, no module loading, no network requests and no other input or output: pure computation only.
- No global objects of the runtime: no process, Buffer, console or setTimeout.
- Write concise, readable code with descriptive variable names.
- The input schema must be valid JSON Schema with a clear description for every property.
- The sample arguments must be realistic values that show the tool working.
- Return ONLY valid JSON, no markdown fences, no commentary.`;
