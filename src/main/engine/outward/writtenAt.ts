import { timestamp } from '#main/db/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import type { DispatchOptions } from './connectionCall.ts';

/**
 * When the message that is about to be called for was put into words: approved on a later day, its "tomorrow" is
 * another one. A run makes a call again after a crash, and once its owner is there for what was held back.
 */
export function writtenAt({ runId, trace }: Pick<DispatchOptions, 'runId' | 'trace'>): string {
  const calls = (runId ? readStepEvents(runId) : []).filter((event) => event.type === 'tool_call');
  // Calls are made one after the other, and the latest may not be stored yet.
  const current = trace.findLast((event) => event.type === 'tool_call');
  const first = current && calls.find((call) => call.id === current.repeats || isSame(call, current));
  return first?.at ?? timestamp();
}

type Call = { tool: string; input: unknown };

const isSame = (a: Call, b: Call): boolean =>
  a.tool === b.tool && stableJson(a.input) === stableJson(b.input);
