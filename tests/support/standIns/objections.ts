import { isJson, listOf, type Json, type Protocol } from './protocol.ts';

const ALTERNATIVES = ['oneOf', 'allOf', 'anyOf'];
const LEGAL_PROPERTY = /^[a-zA-Z0-9_.-]{1,64}$/;
/** These always think. */
const NEVER_SILENT = /^claude-(?:opus|sonnet)-5-[56]/;
/**
 * Matches `gpt-5.6` and `gpt-6`, but not `gpt-5.5`.
 */
const TAKES_BREAKPOINTS = /^gpt-(?:5\.[6-9]|[6-9])/;

/** Every schema within a schema, itself included. */
function* schemasIn(value: unknown): Generator<Json> {
  // Arrays are searched but not yielded. Plain maps such as `properties` are yielded too, since
  // the walk does not tell them from schemas.
  if (!isJson(value)) return;
  if (!Array.isArray(value)) yield value;
  for (const part of Object.values(value)) yield* schemasIn(part);
}

/** What no vendor takes that checks schemas by the newest draft. */
const isOutdated = ({ items, required, exclusiveMinimum, exclusiveMaximum }: Json) =>
  Array.isArray(items) ||
  typeof required === 'boolean' ||
  [exclusiveMinimum, exclusiveMaximum].some((limit) => typeof limit === 'boolean');

function objectToAnthropic({ model, thinking, tools, ...body }: Json): string | undefined {
  // Counts in the serialized text, at whatever depth a mark sits. A prompt that merely quotes such
  // a mark does not count, because its quotes are escaped there.
  const marks = JSON.stringify({ tools, ...body }).match(/"cache_control":\{/g)?.length ?? 0;
  if (marks > 4) return `A maximum of 4 blocks with cache_control may be provided. Found ${marks}.`;
  if (isJson(thinking) && thinking.type === 'disabled' && NEVER_SILENT.test(String(model))) {
    return 'thinking.type: "disabled" is not supported for this model';
  }
  for (const [index, { input_schema: schema }] of listOf(tools).entries()) {
    const at = `tools.${index}.custom.input_schema`;
    if (!isJson(schema) || schema.type !== 'object') return `${at}.type: Input should be 'object'`;
    if (ALTERNATIVES.some((name) => name in schema)) {
      return `${at}: input_schema does not support oneOf, allOf, or anyOf at the top level`;
    }
    // `unit_price` passes and `unit price` does not. A schema without properties passes.
    if (!Object.keys(schema.properties ?? {}).every((name) => LEGAL_PROPERTY.test(name))) {
      return `${at}.properties: Property keys should match pattern '${LEGAL_PROPERTY.source}'`;
    }
    // Nested schemas count too: `exclusiveMinimum: true` deep inside one property refuses the
    // whole request.
    if (schemasIn(schema).some(isOutdated)) {
      return `${at}: JSON schema is invalid. It must match JSON Schema draft 2020-12`;
    }
  }
  return undefined;
}

function objectToOpenai({ model, messages, tools, ...body }: Json): string | undefined {
  // The limit has a different name in each of the two protocols. Without one it is Infinity and
  // passes; 15 is refused, 16 is not.
  const room = Number(body.max_completion_tokens ?? body.max_output_tokens ?? Infinity);
  if (room < 16) {
    return `Invalid 'max_output_tokens': integer below minimum value. Expected a value >= 16, but got ${room} instead.`;
  }
  const { length } = listOf(tools);
  if (length > 128) {
    return `Invalid 'tools': array too long. Expected an array with maximum length 128, but got an array with length ${length} instead.`;
  }
  // The walk serves here to find a mark anywhere in the messages, not to check schemas.
  if (
    schemasIn(messages).some((part) => 'prompt_cache_breakpoint' in part) &&
    !TAKES_BREAKPOINTS.test(String(model))
  ) {
    return "Unknown parameter: 'messages[0].content[0].prompt_cache_breakpoint'.";
  }
  for (const tool of listOf(tools)) {
    // One protocol nests the definition under `function`, the other puts it on the tool itself.
    const { name, parameters } = isJson(tool.function) ? tool.function : tool;
    const invalid = `Invalid schema for function '${String(name)}':`;
    if (!isJson(parameters)) continue;
    // Only the top level is checked, so a nested `enum` is fine.
    if ([...ALTERNATIVES, 'enum', 'not'].some((member) => member in parameters)) {
      return `${invalid} schema must have type 'object' and not have 'oneOf'/'anyOf'/'allOf'/'enum'/'not' at the top level.`;
    }
    // `type` may be a list, so `['array', 'null']` needs `items` as well.
    if (
      schemasIn(parameters).some((schema) => [schema.type].flat().includes('array') && !('items' in schema))
    ) {
      return `${invalid} In context=('properties'), array schema missing items.`;
    }
    if (schemasIn(parameters).some(isOutdated)) return `${invalid} True is not of type 'number'.`;
  }
  return undefined;
}

/** Why a vendor turns a request down before any model sees it. */
export const objectTo: Record<Protocol['vendor'], (body: Json) => string | undefined> = {
  anthropic: objectToAnthropic,
  openai: objectToOpenai,
  google: () => undefined,
};
