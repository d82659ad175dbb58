import { isRecord } from '#shared/isRecord.ts';

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/** The complete objects of a JSON array that may be cut off, or broken in between. */
export function salvageJsonObjects(text: string): unknown[] {
  const opening = text.indexOf('[');
  if (opening === -1) return [];
  const objects: unknown[] = [];
  let [depth, start, inString] = [0, 0, false];
  for (let position = opening + 1; position < text.length; position++) {
    const character = text.charAt(position);
    if (inString) {
      if (character === '\\') position++;
      else if (character === '"') inString = false;
    } else if (character === '"') inString = true;
    else if (character === '{' && depth++ === 0) start = position;
    else if (character === '}' && depth > 0 && --depth === 0) {
      objects.push(parse(text.slice(start, position + 1)));
    }
  }
  return objects.filter(isRecord);
}

/** What the model gave as learnings, not yet checked. */
export function parseDistillResponse(answer: string): unknown[] {
  const list = parse(answer.slice(answer.indexOf('['), answer.lastIndexOf(']') + 1));
  return Array.isArray(list) && list.length > 0 ? list : salvageJsonObjects(answer);
}
