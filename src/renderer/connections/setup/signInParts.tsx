/*
 * Presentational pieces for signing in: numbered instructions chosen by entry id, inputs for an
 * OAuth client the owner registered, and a notice with a device code. None of them holds state or
 * calls the server. Values come in through props, and each edit leaves through `onChange` as a
 * complete new client, so the caller owns the data and decides when to send it.
 */
import { CopyButton } from '#renderer/ui/CopyButton.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { ConfigFieldInput } from './fields.tsx';
import type { DeviceCode } from './useConnectionSetup.ts';

/** Where an owner gets what a form asks for, and what they do there. docs/own-oauth-client.md says more. */
const GUIDES: Record<string, { place: string; url: string; steps: string[] }> = {
  'google-workspace': {
    place: 'Google Cloud console',
    url: 'https://console.cloud.google.com/projectcreate',
    steps: [
      'Create a project, and choose it at the top of the page.',
      'In the menu open “APIs & Services”, then “Library”. Find and enable the Gmail API, the Google Calendar API and the Google Drive API.',
      'In the menu open “Google Auth Platform” and press “Get started”. Choose the audience “Internal”. With a personal account choose “External”, and publish the app under “Audience”. If that is disabled, first enter your web site and its privacy policy under “Branding”.',
      'Under “Clients” create one of the type “Desktop app”. Copy its ID and secret here at once: the secret is shown only then.',
    ],
  },
  'microsoft-365': {
    place: 'Microsoft Entra admin center',
    url: 'https://entra.microsoft.com/',
    steps: [
      'Under “App registrations” press “New registration”. Allow accounts in any organizational directory and personal accounts.',
      'Add the redirect address http://localhost, of the kind “Public client/native”, and press “Register”.',
      'Copy its Application (client) ID here. It needs no secret.',
    ],
  },
  quickbooks: {
    place: 'Intuit developer portal',
    url: 'https://developer.intuit.com/',
    steps: [
      'Create an app with the Accounting scope.',
      'Add the redirect address http://localhost:47863. Intuit accepts it for sandbox companies only; real books need an https page, as docs/quickbooks.md describes.',
      'Copy its client ID and secret here.',
    ],
  },
  slack: {
    place: 'list of your Slack apps',
    url: 'https://api.slack.com/apps',
    steps: [
      'Press “Create New App”, choose “From scratch” and your workspace.',
      'Under “OAuth & Permissions” add these bot token scopes: channels:history, channels:read, chat:write, reactions:write, users:read, users.profile:read.',
      'There, press “Install to” your workspace, and copy the bot token here.',
      'In Slack, write /invite @ and the app’s name in each channel that your agents may use.',
    ],
  },
};

export function SetupGuide({ entryId }: { entryId: string }) {
  // The Record type promises a guide for any string, but only four ids have one. The check below
  // is what keeps other entries from failing on `guide.url`.
  const guide = GUIDES[entryId];
  if (!guide) return null;
  // The link takes the first number, so `steps[0]` is shown as step 2. The texts serve as React
  // keys and must differ within one guide.
  return (
    <ol className="grid list-decimal gap-1 pl-5 text-ui text-ink-2">
      <li>
        Open the{' '}
        <a href={guide.url} target="_blank" rel="noopener noreferrer" className="text-accent-ink underline">
          {guide.place}
        </a>
        .
      </li>
      {guide.steps.map((step) => (
        <li key={step}>{step}</li>
      ))}
    </ol>
  );
}

export interface OwnClient {
  clientId: string;
  /**
   * For a public client no input is shown for this, so it keeps whatever value the caller started
   * with.
   */
  clientSecret: string;
}

interface OwnClientFieldsProps {
  entry: CatalogEntry;
  client: OwnClient;
  /**
   * Receives both fields, not just the one that changed, so the caller can replace its value
   * outright.
   */
  onChange: (client: OwnClient) => void;
}

/**
 * Each handler spreads the current client before setting its own field. With `{ clientId: '',
 * clientSecret: 's' }`, typing `a` as the ID reports `{ clientId: 'a', clientSecret: 's' }`;
 * without the spread the secret would be lost.
 */
export function OwnClientFields({ entry, client, onChange }: OwnClientFieldsProps) {
  return (
    <div className="grid gap-3">
      <div className="grid gap-1.5">
        <p className="text-ui text-ink-2">
          {entry.name} lets Tavrin in through an OAuth client that you register once.
        </p>
        <SetupGuide entryId={entry.id} />
      </div>
      <ConfigFieldInput
        field={{ key: 'clientId', label: 'Client ID' }}
        value={client.clientId}
        onChange={(clientId) => onChange({ ...client, clientId })}
      />
      {!entry.isPublicClient && (
        <ConfigFieldInput
          secret
          field={{ key: 'clientSecret', label: 'Client Secret' }}
          value={client.clientSecret}
          onChange={(clientSecret) => onChange({ ...client, clientSecret })}
        />
      )}
    </div>
  );
}

/**
 * Has no timer and no way to close itself: it stays for as long as the caller renders it.
 * `useConnectionSetup` sets its `deviceCode` once the flow has started and clears it when the
 * attempt ends, whether that went well or not. The `status` role lets screen readers announce the
 * code without taking the focus.
 */
export function DeviceCodeNotice({ code }: { code: DeviceCode }) {
  return (
    <div role="status" className="grid justify-items-center gap-1.5 rounded-2 bg-well p-3 text-ui">
      <p className="text-center">Enter this code at {code.verificationUri}</p>
      <p className="flex items-center gap-2">
        <code className="font-mono text-head tracking-widest">{code.userCode}</code>
        <CopyButton text={code.userCode} label="Copy code" />
      </p>
      <p className="flex items-center gap-1.5 text-ink-2">
        <Spinner className="size-3.5" /> Waiting for you to finish there…
      </p>
    </div>
  );
}
