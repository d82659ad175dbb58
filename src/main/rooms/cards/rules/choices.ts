import { INTEGRATION_CATALOG } from '#main/connections/index.ts';
import type { CardQuestion, ChoiceRef, ConnectStep, QuestionChoice } from '#shared/rooms/cardParts.ts';
import { plainCardTitle } from '#shared/rooms/cardTwinKey.ts';

/** Gives the choices of a card's questions what the application can do about them. */

/** Integration ids. */
export interface ConnectContext {
  /** Of the live connections bound to the room. */
  inRoom: ReadonlySet<string>;
  /** Of all live connections. */
  inWorkspace: ReadonlySet<string>;
}

export interface Teammate {
  id: string;
  name: string;
}

/** What owners call an integration besides its name in the catalog. */
const OTHER_NAMES: Readonly<Record<string, readonly string[]>> = {
  'google-workspace': ['Gmail', 'Google Calendar', 'Google Drive', 'Google Docs', 'Google Sheets'],
  'microsoft-365': ['Outlook', 'Office 365', 'OneDrive', 'SharePoint', 'Microsoft Teams'],
  quickbooks: ['QBO'],
  atlassian: ['Jira', 'Confluence'],
  postgres: ['Postgres'],
};

/** Names that are everyday words too: "Square footage" and "A positive outlook" name no service. */
const EVERYDAY_WORDS: ReadonlySet<string> = new Set(
  'square linear notion stripe slack browser outlook intercom confluence'.split(' '),
);
const LEADS_TO_SERVICE =
  '(?:(?:re)?connect|use|add|link|enable|set up|sign in to|via|through)(?: my| our| the)?';

/** The first integration of the catalog that the label names in whole words. */
export function integrationNamedIn(label: string): { id: string; name: string } | undefined {
  const words = plainCardTitle(label);
  const isNamed = (name: string) =>
    EVERYDAY_WORDS.has(name)
      ? words === name || new RegExp(`(?:^| )${LEADS_TO_SERVICE} ${name}(?: |$)`).test(words)
      : ` ${words} `.includes(` ${name} `);
  const found = INTEGRATION_CATALOG.find(
    ({ id, name, deprecated }) =>
      !deprecated && [name, ...(OTHER_NAMES[id] ?? [])].map(plainCardTitle).some(isNamed),
  );
  return found && { id: found.id, name: found.name };
}

/** Nothing is left to do for an integration that the room has. */
export function connectStep(integrationId: string, context: ConnectContext): ConnectStep | undefined {
  if (context.inRoom.has(integrationId)) return undefined;
  return context.inWorkspace.has(integrationId) ? 'add_to_room' : 'connect';
}

export const withConnectChoices = (
  missing: readonly CardQuestion[],
  context: ConnectContext,
): CardQuestion[] =>
  withRefs(missing, ({ label }) => {
    const integration = integrationNamedIn(label);
    const step = integration && connectStep(integration.id, context);
    return (
      step && { kind: 'connect_integration', integrationId: integration.id, name: integration.name, step }
    );
  });

export function withTeammateChoices(
  missing: readonly CardQuestion[],
  teammates: readonly Teammate[],
): CardQuestion[] {
  const plain = (text: string) => text.trim().toLowerCase();
  return withRefs(missing, ({ value, label }) => {
    const teammate =
      teammates.find(({ id }) => id === value) ?? teammates.find(({ name }) => plain(name) === plain(label));
    return teammate && { kind: 'room_teammate', agentId: teammate.id, name: teammate.name };
  });
}

/** A choice that has a ref keeps it. */
function withRefs(
  missing: readonly CardQuestion[],
  refFor: (choice: QuestionChoice) => ChoiceRef | undefined,
): CardQuestion[] {
  return missing.map((question) => {
    const options = question.options?.map((choice) => {
      const ref = choice.ref ? undefined : refFor(choice);
      return ref ? { ...choice, ref } : choice;
    });
    return options?.some((choice, index) => choice !== question.options?.[index])
      ? { ...question, options }
      : question;
  });
}
