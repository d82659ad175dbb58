/*
 * Reshapes the arguments a model gave so that they match the tool's schema, and reports what was
 * changed. Names are settled first, then values, because a value can only be read once its
 * declared property is known. The same pass repeats inside nested objects and list items, and all
 * levels push to one shared `coercions` list. What cannot be matched is passed on as it came, not
 * refused.
 */
import type { ToolArgCoercion } from '#shared/schemas/agentEvent.ts';
import { isRecord } from '#shared/isRecord.ts';
import { fitsSchema, missingIn } from './checkToolArgs.ts';

type Args = Record<string, unknown>;

/**
 * `user_id` becomes `userId`, and `_id` becomes `Id`, since a leading underscore counts too.
 */
const snakeToCamel = (name: string) =>
  name.replace(/_+([a-z0-9])/gi, (_, letter: string) => letter.toUpperCase());
const camelToSnake = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** Brings arguments into the form that the tool's schema declares, where the model's meaning is plain. */
export function coerceToolArgs(
  input: unknown,
  schema: Args | null | undefined,
): { value: unknown; coercions: ToolArgCoercion[] } {
  if (!isRecord(input)) return { value: input ?? {}, coercions: [] };
  const coercions: ToolArgCoercion[] = [];
  return { value: alignObject(input, schema ?? {}, coercions), coercions };
}

function alignObject(input: Args, schema: Args, coercions: ToolArgCoercion[]): Args {
  const declared = isRecord(schema.properties) ? schema.properties : {};
  // The order matters: a field moved into its holder no longer counts as unknown, and the holder
  // no longer as missing, when `withSynonym` looks for exactly one of each.
  const known = withinTheirObject(withKnownNames(input, declared, coercions), declared, coercions);
  const named = withSynonym(known, declared, schema, coercions);
  const aligned = Object.entries(named).flatMap(([name, given]): [string, unknown][] => {
    if (!Object.hasOwn(declared, name)) return [[name, given]];
    // An empty text stays where the schema takes it, as for a plain string, and is dropped for a
    // number or where `minLength` is above 0.
    const property = declared[name];
    // Models write null or an empty text for what they leave out.
    if ((given === null || given === '') && !fitsSchema(property, given)) return [];
    // Parsing comes first, so that an object that arrived as text also gets its own fields
    // aligned.
    return [[name, alignParts(fromText(name, given, property, coercions), property, coercions)]];
  });
  return Object.fromEntries(aligned);
}

/** The same within an argument, such as the fields of a form. */
function alignParts(value: unknown, schema: unknown, coercions: ToolArgCoercion[]): unknown {
  if (!isRecord(schema)) return value;
  if (Array.isArray(value)) return value.map((item) => alignParts(item, schema.items, coercions));
  return isRecord(value) ? alignObject(value, schema, coercions) : value;
}

function withKnownNames(input: Args, declared: Args, coercions: ToolArgCoercion[]): Args {
  const value: Args = {};
  for (const [key, given] of Object.entries(input)) {
    // A rename must never overwrite: the twin may be neither in the input nor already taken by an
    // earlier key. Of `user_id` and `user__id`, the first becomes `userId` and the second keeps
    // its name.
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
  return value;
}

/** Some servers want all arguments inside one, which models forget. */
function withinTheirObject(value: Args, declared: Args, coercions: ToolArgCoercion[]): Args {
  const placed = { ...value };
  for (const [name, given] of Object.entries(value)) {
    if (Object.hasOwn(declared, name)) continue;
    const [holder, another] = Object.keys(declared).filter((outer) => holds(declared[outer], name));
    // Read from `placed`, not `value`, so that a second field joins the first in the same holder.
    // A holder given as text is no record here, and the field stays outside.
    const inside = holder && (placed[holder] ?? {});
    if (!holder || another || !isRecord(inside) || Object.hasOwn(inside, name)) continue;
    placed[holder] = { ...inside, [name]: given };
    delete placed[name];
    coercions.push({ argName: name, kind: 'synonym', from: name, to: `${holder}.${name}` });
  }
  return placed;
}

const holds = (schema: unknown, name: string): boolean =>
  isRecord(schema) && isRecord(schema.properties) && Object.hasOwn(schema.properties, name);

/** When one argument is missing and one is unknown, they are the same, if the value fits. */
function withSynonym(value: Args, declared: Args, schema: Args, coercions: ToolArgCoercion[]): Args {
  const { additionalProperties: others = false } = schema;
  const [to, ...moreMissing] = missingIn(schema, value);
  const [from, ...moreUnknown] = Object.keys(value).filter((name) => !Object.hasOwn(declared, name));
  // With `query` required and only `q` given, `q` becomes `query`. A second missing or unknown
  // name would make the match a guess, so nothing is renamed then.
  if (!to || !from || moreMissing.length + moreUnknown.length > 0 || others !== false) return value;
  if (!isRecord(declared[to]) || !fitsSchema(declared[to], value[from])) return value;
  coercions.push({ argName: from, kind: 'synonym', from, to });
  const { [from]: given, ...rest } = value;
  return { ...rest, [to]: given };
}

function fromText(name: string, given: unknown, property: unknown, coercions: ToolArgCoercion[]): unknown {
  const type = readType(property);
  // "red" becomes ["red"] if the items may be texts, while "red, blue" stays a text. This wrapping
  // is not recorded as a coercion.
  if (type === 'array' && isOneThing(given) && fitsSchema(property, [given])) return [given];
  if (typeof given !== 'string') return given;
  const coerced = type === undefined ? tryCoerceUntypedJson(given) : tryCoerceStringToType(given, type);
  if (coerced !== given) {
    coercions.push({ argName: name, kind: 'stringified_json', from: 'string', to: type ?? 'object' });
  }
  return coerced;
}

/** Where a list of such things is wanted. A text with commas may be several. */
const isOneThing = (given: unknown): boolean =>
  isRecord(given) || (typeof given === 'string' && /^[^[{`,;\n][^,;\n]*$/.test(given));

export function readType(property: unknown): string | undefined {
  const type = isRecord(property) ? property.type : undefined;
  // `['null', 'integer']` reads as `integer`; of several other types the first one counts.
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
    case 'integer':
      // "1e3" and "0x10" stay texts. The finite check keeps a very long run of digits from
      // becoming Infinity.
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

/** Also from a fence, as models write it for people. */
function parseStructure(text: string): object | undefined {
  // The pattern is anchored at both ends, so callers must trim the text first.
  const json = /^```\w*\s*([[{].*)```$/s.exec(text)?.[1] ?? text;
  // Only lists and objects get through, so the result is never null and `??` in
  // `tryCoerceUntypedJson` falls back just for text that failed to parse.
  if (!/^[[{]/.test(json)) return undefined;
  try {
    return JSON.parse(json) as object;
  } catch {
    return undefined;
  }
}
