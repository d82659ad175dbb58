import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';

interface HostedServer {
  id: string;
  name: string;
  description: string;
  remoteUrl: string;
  remoteProtocol?: IntegrationTemplate['remoteProtocol'];
  publisher?: string;
  categories: string[];
  icon: string;
}

const hostedTemplate = ({ publisher, ...server }: HostedServer): IntegrationTemplate => ({
  remoteProtocol: 'streamable-http',
  ...server,
  kind: 'remote',
  skill: 'custom',
  trust: 'partner',
  permissions: { network: true },
  provenance: { publisher: publisher ?? server.name },
});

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
  },
  {
    id: 'canva',
    name: 'Canva',
    description: 'Find, create and export designs',
    remoteUrl: 'https://mcp.canva.com/mcp',
    categories: ['design', 'marketing'],
    icon: 'palette',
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
