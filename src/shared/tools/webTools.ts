/*
 * A table of facts about the tools that reach the web, spread into the built-in list by index.ts
 * and looked up there by name. Searching and reading a page are offered to the same desks; the
 * other three are on call for a few kinds of work. All are of class `read` and leave out
 * `answerHolds`, so their answers count as a stranger's words.
 */
import type { ToolFacts } from './toolFacts.ts';

/**
 * An entry without `setting` is not the owner's to switch off, which holds for the last two.
 * `about` names the argument shown after the verb: a search is quoted after "for", while "Reading"
 * cannot stand alone and falls back to "a web page" when the call gives no url.
 */
export const webTools = {
  web_search: {
    class: 'read',
    isGivenToAgents: true,
    atHand: ['chat', 'planner', 'conversation', 'finite_preparation'],
    onCall: ['run', 'agent_builder', 'setup', 'source_review', 'workflow'],
    words: {
      label: 'Web search',
      running: 'Searching the web',
      done: 'Searched the web',
      about: 'query',
      many: 'ways',
    },
    setting: { category: 'web', name: 'Search the web', does: 'Searches the web and reads the results.' },
    synonyms: ['google_search', 'internet_search', 'search_web'],
    answersWith: 'hits',
    inLearnedWork: 'search',
  },
  fetch_web: {
    class: 'read',
    isGivenToAgents: true,
    atHand: ['chat', 'planner', 'conversation', 'finite_preparation'],
    onCall: ['run', 'agent_builder', 'setup', 'source_review', 'workflow'],
    words: {
      label: 'Read web page',
      running: 'Reading',
      done: 'Read',
      about: 'url',
      unnamed: 'a web page',
      many: 'pages',
    },
    setting: { category: 'web', name: 'Read a web page', does: 'Fetches the text of a public page.' },
    synonyms: ['browse_web', 'fetch_url', 'read_url', 'web_fetch'],
    inLearnedWork: 'fetch',
  },
  fetch_linked_content: {
    class: 'read',
    words: { label: 'Follow links', running: 'Following links', done: 'Followed links' },
    onCall: ['chat', 'run'],
    setting: {
      category: 'web',
      name: 'Follow links',
      does: 'Reads the pages and files that a text links to.',
    },
    inPlans: ['internal_search'],
    inLearnedWork: 'fetch',
  },
  resolve_procurement_domains: {
    class: 'read',
    words: { label: 'Find bid sites', running: 'Looking for bid sites', done: 'Looked for bid sites' },
    onCall: ['chat', 'run'],
  },
  rfp_verify: {
    class: 'read',
    words: { label: 'Check bid', running: 'Checking a bid', done: 'Checked a bid' },
    onCall: ['errand', 'run'],
  },
} as const satisfies Record<string, ToolFacts>;
