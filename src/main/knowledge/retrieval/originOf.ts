import { holdOutsideText } from '#main/lib/index.ts';

/**
 * Stands before what earlier work has left: from which day it is, since something later may say otherwise, and whether a
 * stranger may have said it. A mail can tell of a new bank account, and without that mark it would pass for known.
 */
export const originOf = (id: string, day?: string): string =>
  [day, holdOutsideText([id]) && 'not confirmed by the owner'].filter(Boolean).join(', ');

export const withOrigin = ({ origin, content }: { origin?: string; content: string }): string =>
  origin ? `${origin}: ${content}` : content;
