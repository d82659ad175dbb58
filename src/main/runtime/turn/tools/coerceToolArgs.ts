import type { ToolArgCoercion } from '#shared/schemas/agentEvent.ts';
import { isRecord } from '#shared/isRecord.ts';

type Args = Record<string, unknown>;

const snakeToCamel = (name: string) =>
  name.replace(/_+([a-z0-9])/gi, (_, letter: string) => letter.toUpperCase());
const camelToSnake = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** Brings arguments into the form that the tool's schema declares, where the model's meaning is plain. */
export function coerceToolArgs(
  input: unknown,
  schema: Args | null | undefined,
): { value: unknown; coercions: ToolArgCoercion[] } {
  if (!isRecord(input)) return { value: input ?? {}, coercions: [] };
  const declared = isRecord(schema?.properties) ? schema.properties : {};
  const coercions: ToolArgCoercion[] = [];
  const value: Args = {};

  for (const [key, given] of Object.entries(input)) {
    const isFree = (twin: string) =>
      twin !== key &&
      Object.hasOwn(declared, twin) &&
      !Object.hasOwn(value, twin) &&
      !Object.hasOwn(input, twin);
    const camel = snakeToCamel(key);
    const snake = camelToSnake(key);
    let name = key;
    if (!Object.hasOwn(declared, key)) {
      if (isFree(camel)) {
        name = camel;
        coercions.push({ argName: key, kind: 'snake_to_camel', from: key, to: camel });
      } else if (isFree(snake)) {
        name = snake;
        coercions.push({ argName: key, kind: 'camel_to_snake', from: key, to: snake });
      }
    }
    value[name] = given;
  }

  for (const [name, given] of Object.entries(value)) {
    if (!Object.hasOwn(declared, name) || typeof given !== 'string') continue;
    const type = readType(declared[name]);
    const coerced = type === undefined ? tryCoerceUntypedJson(given) : tryCoerceStringToType(given, type);
    if (coerced === given) continue;
    value[name] = coerced;
    coercions.push({ argName: name, kind: 'stringified_json', from: 'string', to: type ?? 'object' });
  }
  return { value, coercions };
}

export function readType(property: unknown): string | undefined {
  const type = isRecord(property) ? property.type : undefined;
  const types: unknown[] = Array.isArray(type) ? type.filter((name) => name !== 'null') : [type];
  return types.find((name) => typeof name === 'string');
}

/** The text itself when it does not hold a value of the type. */
export function tryCoerceStringToType(text: string, type: string): unknown {
  const trimmed = text.trim();
  switch (type) {
    case 'boolean':
      return trimmed === 'true' || trimmed === 'false' ? trimmed === 'true' : text;
    case 'number':
      return /^-?\d+(?:\.\d+)?$/.test(trimmed) && Number.isFinite(Number(trimmed)) ? Number(trimmed) : text;
    case 'array':
    case 'object': {
      const parsed = parseStructure(trimmed);
      return parsed !== undefined && Array.isArray(parsed) === (type === 'array') ? parsed : text;
    }
    default:
      return text;
  }
}

export const tryCoerceUntypedJson = (text: string): unknown => parseStructure(text.trim()) ?? text;

function parseStructure(text: string): object | undefined {
  if (!/^[[{]/.test(text)) return undefined;
  try {
    return JSON.parse(text) as object;
  } catch {
    return undefined;
  }
}
