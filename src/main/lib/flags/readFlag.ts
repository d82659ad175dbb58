import { getSetting } from '#main/db/index.ts';
import { keptUntilWrite } from '../keptUntilWrite.ts';

/** One screen reads the same few flags once for each room, run or card. */
const storedSettings = keptUntilWrite<string | null>();

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The parsed value of a setting that holds JSON; undefined when it is missing or no JSON. */
export function readJsonSetting(workspaceId: string, key: string): unknown {
  const stored = storedSettings([workspaceId, key], () => getSetting(workspaceId, key));
  return stored === null ? undefined : parseJson(stored);
}

/** Only a stored JSON boolean counts; the text "true" or the number 1 does not. */
export function readStoredFlag(workspaceId: string, key: string, byDefault: boolean): boolean {
  const value = readJsonSetting(workspaceId, key);
  return typeof value === 'boolean' ? value : byDefault;
}

/** What an environment variable fixes for the whole launch: "1" on, "0" off, anything else nothing. */
export function leverValue(lever: string): boolean | null {
  const value = process.env[lever];
  if (value === '1') return true;
  return value === '0' ? false : null;
}
