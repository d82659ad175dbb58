/*
 * Picks out of a panel's untyped props the facts that an approval card needs beside the tool name
 * and arguments. Each value is checked on its own, and one of the wrong type is left out without
 * affecting the others.
 */
import type { ApprovalPresentationInput, KnownOfCall } from '#shared/approval/index.ts';
import { isRecord } from '#shared/isRecord.ts';

type Context = Omit<ApprovalPresentationInput, 'toolName' | 'args'>;

/**
 * True for an empty list too, as `every` holds when there are no items.
 */
const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

/** What the card of a request is built from, beside the request itself. */
export function approvalPresentationContext(props: Record<string, unknown>): Context {
  const { connectionName, integrationId, known, presentation } = props;
  const shown = isRecord(presentation) && isRecord(presentation.browser) ? presentation.browser : {};
  // The first valid list wins, so a list on the props goes before the one in the presentation. An
  // empty list there still wins and is kept below, because `[]` is truthy.
  const allowedHosts = [props.allowedHosts, shown.allowedHosts].find(isTexts);
  // Spreading `false` adds nothing, so a rejected value leaves no key behind instead of one set to
  // undefined.
  return {
    ...(typeof connectionName === 'string' && { connectionName }),
    ...(typeof integrationId === 'string' && { integrationId }),
    // Tavrin's own main process has put it there.
    ...(isRecord(known) && { known: known as KnownOfCall }),
    ...(allowedHosts && { allowedHosts }),
    ...(typeof shown.offSite === 'string' && shown.offSite !== '' && { offSiteHost: shown.offSite }),
    ...(typeof shown.realElement === 'string' &&
      shown.realElement !== '' && { elementName: shown.realElement }),
  };
}
