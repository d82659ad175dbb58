/*
 * Describes the tools that find, ready, check and use connections, as plain data under each tool's
 * name. An entry says whether the tool reads, writes or is an event, which kinds of run have it at
 * hand or on call, how its work is worded, and how a setting presents it. No kind of run stands in
 * both lists of one entry.
 */
import type { ToolFacts } from './toolFacts.ts';

/**
 * The satisfies clause checks each entry against ToolFacts but keeps the exact keys and literals,
 * which a type annotation would widen to any string. The keys are full names: bareToolName would
 * cut mcp_list_resources down to "resources", which is no key here. Of the three entries with
 * answerHolds, only use_credential declares outside text.
 */
export const connectionTools = {
  activate_tools: {
    class: 'event',
    atHand: ['chat', 'look', 'run', 'planner', 'conversation', 'finite_preparation', 'workflow'],
    onCall: ['agent_builder', 'setup', 'source_review'],
    isQuiet: true,
    setting: {
      category: 'connections',
      name: 'Take up connected tools',
      does: 'Makes the tools of a connection ready for use.',
    },
    needsNoPermission: true,
    inLearnedWork: 'internal',
  },
  search_integration_tools: {
    class: 'read',
    answerHolds: 'own_text',
    onCall: ['chat', 'run', 'planner', 'agent_builder'],
    words: { label: 'Find tools', running: 'Looking for tools', done: 'Looked for tools', about: 'query' },
    setting: {
      category: 'connections',
      name: 'Find connected tools',
      does: 'Looks for the right tool among your connections.',
    },
    synonyms: ['find_tools', 'search_tools'],
    needsNoPermission: true,
    inPlans: ['internal_search'],
    inLearnedWork: 'internal',
  },
  health_check_connection: {
    class: 'read',
    answerHolds: 'own_text',
    onCall: ['chat', 'run', 'planner'],
    words: { label: 'Check connection', running: 'Checking a connection', done: 'Checked a connection' },
    setting: {
      category: 'connections',
      name: 'Check a connection',
      does: 'Tries whether a connection works.',
    },
  },
  mcp_list_resources: {
    class: 'read',
    isGivenToAgents: true,
    onCall: ['chat', 'run'],
    words: { label: 'List resources', running: 'Listing resources', done: 'Listed resources' },
    setting: {
      category: 'connections',
      name: 'List resources',
      does: 'Lists what a connection offers to read.',
    },
  },
  mcp_read_resource: {
    class: 'read',
    isGivenToAgents: true,
    onCall: ['chat', 'run'],
    words: { label: 'Read resource', running: 'Reading a resource', done: 'Read a resource' },
    setting: {
      category: 'connections',
      name: 'Read a resource',
      does: 'Reads one resource of a connection.',
    },
  },
  use_credential: {
    class: 'write',
    answerHolds: 'outside_text',
    onCall: ['chat', 'run'],
    words: { label: 'Use sign-in', running: 'Using a saved sign-in', done: 'Used a saved sign-in' },
    setting: {
      category: 'connections',
      name: 'Use a credential',
      does: 'Calls a service with a key that you have stored.',
    },
    synonyms: ['get_credential'],
  },
} as const satisfies Record<string, ToolFacts>;
