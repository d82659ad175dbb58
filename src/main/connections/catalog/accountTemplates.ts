/*
 * Describes, as plain data, the integrations that run behind servers started on this computer, and
 * defines the names under which their sign-in data is kept. Most entries name a `program`; Slack
 * gives a `command` with arguments instead. `credentialEnv` pairs an environment variable with a
 * credential key, so `GOOGLE_REFRESH_TOKEN` and `MS_REFRESH_TOKEN` both point to
 * `REFRESH_TOKEN_KEY`, the key under which stderrLines.ts stores a renewed token. The ports and
 * client keys are shared with remoteTemplates.ts, and the validator compares the ports by template
 * id. integrationCatalog.ts spreads this list first, so its order here is the order in which it is
 * offered.
 */
import { RFP_APIS_MCP_ID, RFP_SOURCE_META } from '#shared/rfpSources.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';

/** The ports in the redirect addresses that are registered with the providers. */
export const OAUTH_CALLBACK_PORTS = { quickbooks: 47_863, canva: 47_864 } as const;

/** Holds the refresh token of a server that this application starts. The server may renew it. */
export const REFRESH_TOKEN_KEY = '__oauth_refresh_token__';

/** The OAuth client with which a connection signs in. */
export const CLIENT_ID_KEY = '__oauth_client_id__';
/**
 * Goes with `CLIENT_ID_KEY`: the Canva entry in remoteTemplates.ts asks the owner for both, as
 * required fields under these keys. The strings are names for stored values and not the values
 * themselves, so with a changed spelling whatever was saved under the old one would no longer
 * match. `QUICKBOOKS_REALM_ID` below differs in that its value equals its own name: the shorthand
 * in `credentialEnv` therefore makes the environment variable and the credential key the same
 * word, while the refresh token has a different variable for each service but one common key.
 */
export const CLIENT_SECRET_KEY = '__oauth_client_secret__';

/** The company whose books a QuickBooks connection keeps. */
export const QUICKBOOKS_REALM_ID = 'QUICKBOOKS_REALM_ID';

/**
 * One object, shared by the templates whose server is named by `program`; Slack, which is fetched
 * through `npx`, states a publisher of its own. Because it is shared and not copied, a change to
 * it at run time would show in all of them. The tool names that follow are put together from a
 * prefix and a short name, so 'thread' becomes `gmail_pilot_thread` and 'tabs' becomes
 * `gmail_inbox_tabs`. A search for the full name of such a tool does not lead here, and a tool
 * that is renamed in its server has to be renamed in that list too, which the catalog's test
 * checks.
 */
const TAVRIN = { publisher: 'Tavrin' };

/** What Home, the rooms, the Inbox and the RFP pilot read and send with. Each costs a model that is offered it, every time. */
const GOOGLE_TOOLS_OF_PROGRAMS = [
  'calendar_agenda',
  'mail_written_since',
  ...['profile', 'send_as', 'history', 'thread', 'sent', 'sent_header', 'inbound'].map(
    (name) => `gmail_pilot_${name}`,
  ),
  'gmail_send_attachment',
  'gmail_reply_checked',
  'gmail_find_checked_reply',
  ...['message', 'search', 'attachment', 'inbound'].map((name) => `gmail_channel_${name}`),
  ...['list', 'counts', 'excerpt', 'original', 'tabs'].map((name) => `gmail_inbox_${name}`),
];

/** Accounts and data sources behind servers that this application starts. */
export const accountTemplates: IntegrationTemplate[] = [
  {
    id: 'google-workspace',
    name: 'Google Workspace',
    description: 'Gmail and Google Calendar',
    skill: 'custom',
    trust: 'verified',
    permissions: { network: true },
    provenance: TAVRIN,
    categories: ['email', 'calendar'],
    icon: 'mail',
    program: 'google-workspace',
    hasEmbeddedOAuth: true,
    oauth: {
      authUrl:
        'https://accounts.google.com/o/oauth2/v2/auth?client_id={clientId}&redirect_uri={redirectUri}&response_type=code&scope={scopes}&state={state}&access_type=offline&prompt=consent',
      tokenUrl: 'https://oauth2.googleapis.com/token',
      scopes:
        'https://www.googleapis.com/auth/gmail.modify https://www.googleapis.com/auth/gmail.send https://www.googleapis.com/auth/calendar https://www.googleapis.com/auth/drive.readonly',
      refusable: {
        'gmail.modify': 'read your mail',
        calendar: 'use your calendar',
        'drive.readonly': 'read your files on Google Drive',
      },
      tokenField: 'GOOGLE_ACCESS_TOKEN',
      revokeUrl: 'https://oauth2.googleapis.com/revoke',
    },
    credentialEnv: { GOOGLE_REFRESH_TOKEN: REFRESH_TOKEN_KEY },
    agentHiddenTools: GOOGLE_TOOLS_OF_PROGRAMS,
  },
  {
    id: 'microsoft-365',
    name: 'Microsoft 365',
    description: 'Outlook mail and calendar',
    skill: 'custom',
    trust: 'verified',
    permissions: { network: true },
    provenance: TAVRIN,
    categories: ['email', 'calendar'],
    icon: 'mail',
    program: 'microsoft-365',
    hasEmbeddedOAuth: true,
    oauth: {
      authUrl:
        'https://login.microsoftonline.com/common/oauth2/v2.0/authorize?client_id={clientId}&redirect_uri={redirectUri}&response_type=code&scope={scopes}&state={state}',
      tokenUrl: 'https://login.microsoftonline.com/common/oauth2/v2.0/token',
      deviceCodeUrl: 'https://login.microsoftonline.com/common/oauth2/v2.0/devicecode',
      scopes: 'offline_access openid profile email User.Read Mail.ReadWrite Mail.Send Calendars.ReadWrite',
      tokenField: 'MS_ACCESS_TOKEN',
    },
    credentialEnv: { MS_REFRESH_TOKEN: REFRESH_TOKEN_KEY },
    agentHiddenTools: ['calendar_agenda', 'mail_written_since'],
  },
  {
    id: 'quickbooks',
    name: 'QuickBooks',
    description: 'Expenses, invoices and reports of your QuickBooks company',
    skill: 'data',
    trust: 'verified',
    permissions: { network: true },
    provenance: TAVRIN,
    categories: ['accounting', 'finance'],
    icon: 'calculator',
    program: 'quickbooks',
    hasEmbeddedOAuth: true,
    oauth: {
      authUrl:
        'https://appcenter.intuit.com/connect/oauth2?client_id={clientId}&redirect_uri={redirectUri}&response_type=code&scope={scopes}&state={state}',
      tokenUrl: 'https://oauth.platform.intuit.com/oauth2/v1/tokens/bearer',
      scopes: 'com.intuit.quickbooks.accounting',
      tokenField: 'QUICKBOOKS_ACCESS_TOKEN',
      revokeUrl: 'https://developer.api.intuit.com/v2/oauth2/tokens/revoke',
      revokesAsClient: true,
    },
    oauthCallbackPort: OAUTH_CALLBACK_PORTS.quickbooks,
    credentialEnv: {
      QUICKBOOKS_REFRESH_TOKEN: REFRESH_TOKEN_KEY,
      QUICKBOOKS_REALM_ID,
    },
    domain: 'accounting',
    curationTier: 'curated',
  },
  {
    id: 'slack',
    name: 'Slack',
    description: 'Read and write messages in your Slack workspace',
    skill: 'custom',
    trust: 'partner',
    permissions: { network: true },
    provenance: { publisher: 'Model Context Protocol' },
    categories: ['messaging'],
    icon: 'message-square',
    command: 'npx',
    args: ['-y', '@modelcontextprotocol/server-slack'],
    credentialFields: [
      {
        key: 'SLACK_BOT_TOKEN',
        label: 'Bot token',
        placeholder: 'xoxb-…',
        required: true,
      },
      {
        key: 'SLACK_TEAM_ID',
        label: 'Workspace ID',
        description: 'Open Slack in a browser: its address is app.slack.com/client/ and then this ID.',
        placeholder: 'T01234567',
        required: true,
      },
    ],
  },
  {
    id: RFP_APIS_MCP_ID,
    name: 'RFP Data Sources',
    description: 'Federal, state and local bids and grants',
    skill: 'search',
    trust: 'verified',
    permissions: { network: true },
    provenance: TAVRIN,
    categories: ['rfp', 'procurement'],
    icon: 'landmark',
    program: 'rfp-apis',
    usesSources: true,
    sourceTypeIds: [...RFP_SOURCE_META.keys()],
    domain: 'rfp',
    curationTier: 'curated',
    outputSchemaRef: 'RfpRecord',
  },
  {
    id: 'tavrin-finance-apis',
    name: 'Finance Data',
    description: 'Share prices and company news',
    skill: 'data',
    trust: 'verified',
    permissions: { network: true },
    provenance: TAVRIN,
    categories: ['finance', 'stocks'],
    icon: 'chart-line',
    program: 'finance-apis',
    usesSources: true,
    sourceTypeIds: ['finance.api'],
    domain: 'finance',
    curationTier: 'curated',
  },
];
