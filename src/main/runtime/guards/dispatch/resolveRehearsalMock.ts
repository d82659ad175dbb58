/*
 * Answers a call in a rehearsal with a mock and a reason code, or with null where there is nothing
 * to mock: outside a rehearsal, for side effects the table does not list, and for a tool marked as
 * rehearsing itself.
 */
import { REHEARSES_ITSELF } from '#main/tools/index.ts';
import type { ResolveRehearsalMock } from '../../turn/hooks.ts';

const REHEARSAL_MOCK_REASONS: Readonly<Record<string, string>> = {
  external_send: 'rehearsal_external_send',
  external_write: 'rehearsal_external_write',
  internal_write: 'rehearsal_internal_write',
  destructive: 'rehearsal_destructive',
  financial: 'rehearsal_financial',
};

/** What a tool that changes something answers in a rehearsal, where it does not run. */
export const resolveRehearsalMock: ResolveRehearsalMock = ({ runMode, def, toolName }) => {
  const { sideEffects, mockResponse } = def;
  const reason = sideEffects && REHEARSAL_MOCK_REASONS[sideEffects];
  if (runMode !== 'rehearsal' || !reason || mockResponse === REHEARSES_ITSELF) return null;
  const message = `Rehearsal mock — the request is right, and ${toolName} (${sideEffects}) was not executed. Go on and answer as if it had succeeded.`;
  // The tool's own mock comes first. Only null or undefined falls back to the general one.
  return { mock: mockResponse ?? { status: 'rehearsal', tool: toolName, message }, reason };
};
