/*
 * Turns short descriptions of servers hosted by others into full catalog templates. Each entry
 * states only what sets it apart; `hostedTemplate` adds what they have in common, and the exported
 * list is built once, when the module loads. The callback port and the client keys come from
 * accountTemplates.ts, so that both lists agree on them.
 */
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { CLIENT_ID_KEY, CLIENT_SECRET_KEY, OAUTH_CALLBACK_PORTS } from './accountTemplates.ts';

interface HostedServer {
  id: string;
  name: string;
  description: string;
  remoteUrl: string;
  /**
   * Left out, it becomes 'streamable-http'; Square sets 'sse'.
   */
  remoteProtocol?: IntegrationTemplate['remoteProtocol'];
  /**
   * Needed only where the publisher is not called like the entry: 'Jira and Confluence' comes from
   * Atlassian, while Notion's name serves for both.
   */
  publisher?: string;
  categories: string[];
  icon: string;
  /**
   * Applied last, so it can replace even the common values.
   */
  more?: Partial<IntegrationTemplate>;
}

/**
 * The order of the spreads decides who wins: the default protocol gives way to the server's own,
 * `kind`, `trust` and the other common fields follow, and `more` overrides them all. `publisher`
 * and `more` are taken out first, since they are not meant as fields of the template itself.
 */
const hostedTemplate = ({ publisher, more, ...server }: HostedServer): IntegrationTemplate => ({
  remoteProtocol: 'streamable-http',
  ...server,
  kind: 'remote',
  skill: 'custom',
  trust: 'partner',
  permissions: { network: true },
  provenance: { publisher: publisher ?? server.name },
  ...more,
});

/** Canva takes no name for this computer, only its number. */
const CANVA_REDIRECT = `http://127.0.0.1:${OAUTH_CALLBACK_PORTS.canva}/oauth/callback`;

/**
 * Canva's port must be the one listed under its id, 47864, as the validator compares the two. It
 * stands in `oauthCallbackPort`, in the redirect address and in the hint to the owner, all from
 * the same constant, so that they cannot drift apart.
 */
const hostedServers: HostedServer[] = [
  {
    id: 'notion',
    name: 'Notion',
    description: 'Pages and databases of your Notion workspace',
    remoteUrl: 'https://mcp.notion.com/mcp',
    categories: ['documents', 'knowledge'],
    icon: 'notebook-text',
  },
  {
    id: 'stripe',
    name: 'Stripe',
    description: 'Customers, payments and invoices',
    remoteUrl: 'https://mcp.stripe.com/',
    categories: ['payments', 'finance'],
    icon: 'credit-card',
  },
  {
    id: 'paypal',
    name: 'PayPal',
    description: 'Invoices, orders and payments',
    remoteUrl: 'https://mcp.paypal.com/mcp',
    categories: ['payments', 'finance'],
    icon: 'wallet',
  },
  {
    id: 'square',
    name: 'Square',
    description: 'Sales, customers and catalogue of your Square account',
    remoteUrl: 'https://mcp.squareup.com/sse',
    remoteProtocol: 'sse',
    categories: ['payments', 'sales'],
    icon: 'store',
    // Square lets in only the programs on a list of its own, and Tavrin is not on it yet.
    more: { deprecated: true },
  },
  {
    id: 'canva',
    name: 'Canva',
    description: 'Find, create and export designs',
    remoteUrl: 'https://mcp.canva.com/mcp',
    categories: ['design', 'marketing'],
    icon: 'palette',
    // Canva lets no program register by itself.
    more: {
      oauthCallbackPort: OAUTH_CALLBACK_PORTS.canva,
      oauthRedirectUrl: CANVA_REDIRECT,
      credentialFields: [
        {
          key: CLIENT_ID_KEY,
          label: 'Client ID',
          description: `Of an integration that you create at canva.com/developers, with the redirect address ${CANVA_REDIRECT}`,
          required: true,
        },
        { key: CLIENT_SECRET_KEY, label: 'Client secret', required: true },
      ],
    },
  },
  {
    id: 'intercom',
    name: 'Intercom',
    description: 'Conversations and contacts of your support desk',
    remoteUrl: 'https://mcp.intercom.com/mcp',
    categories: ['support', 'customers'],
    icon: 'messages-square',
  },
  {
    id: 'monday',
    name: 'monday.com',
    description: 'Boards, items and updates',
    remoteUrl: 'https://mcp.monday.com/mcp',
    categories: ['projects', 'tasks'],
    icon: 'kanban',
  },
  {
    id: 'linear',
    name: 'Linear',
    description: 'Issues and projects',
    remoteUrl: 'https://mcp.linear.app/mcp',
    categories: ['projects', 'tasks'],
    icon: 'square-check',
  },
  {
    id: 'atlassian',
    name: 'Jira and Confluence',
    description: 'Issues and pages of your Atlassian site',
    remoteUrl: 'https://mcp.atlassian.com/v1/mcp',
    publisher: 'Atlassian',
    categories: ['projects', 'documents'],
    icon: 'square-kanban',
  },
];

/** Servers that the makers of a service run themselves. The owner signs in to them in the browser. */
export const remoteTemplates: IntegrationTemplate[] = hostedServers.map(hostedTemplate);
