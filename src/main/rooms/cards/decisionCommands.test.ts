/*
 * Checks for each decision command that its reference survives formatting and parsing, that a
 * reference with other text in front is refused, and that the command's program is built in with
 * the route the command opens.
 */
import { expect, it } from 'vitest';
import {
  DECISION_COMMANDS,
  formatDecisionCommandRef,
  getDecisionCommand,
  parseDecisionCommandRef,
} from '#shared/rooms/index.ts';
import { PROGRAMS } from '../definitions/builtInPrograms.ts';

it.each(DECISION_COMMANDS)('leads from a to-do to $id and on to a room that exists', (command) => {
  const ref = { commandId: command.id, decisionKey: 'shipment:17' };
  expect(parseDecisionCommandRef(formatDecisionCommandRef(ref))).toEqual(ref);
  expect(parseDecisionCommandRef(`From a mail: ${formatDecisionCommandRef(ref)}`)).toBeUndefined();
  expect(getDecisionCommand(command.id)).toBe(command);
  expect(PROGRAMS.find(({ id }) => id === command.programId)?.route).toBe(command.openHref);
});
