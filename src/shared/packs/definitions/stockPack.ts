/*
 * Describes the stock-watching pack as one constant: its texts, its agent, two playbooks, and the
 * input and connection that setup asks for. Each playbook joins a seeded plan and its requirements
 * with the shared BRIEF; the first is the landing one, the second runs on a schedule. The pack
 * holds data alone, and other parts of it refer to the playbooks by position.
 */
import {
  STOCK_WATCH_AUTHORING_REQUIREMENTS,
  STOCK_WATCH_SCHEDULED_AUTHORING_REQUIREMENTS,
  STOCK_WATCH_SCHEDULED_SEMANTIC_PLAN,
  STOCK_WATCH_SEMANTIC_PLAN,
} from '../seeds/stockSeeds.ts';
import type { SolutionPack } from '../solutionPack.ts';
import { STOCK_ANALYST_GUIDELINE, STOCK_BRIEF_INSTRUCTIONS } from '../texts/stockTexts.ts';
import { seeded } from './seeded.ts';

/**
 * One id serves as the recommended connection, the agent's tool and the playbook source's mcpId,
 * so the three cannot drift apart.
 */
const FINANCE_APIS = 'tavrin-finance-apis';

/**
 * Spread after seeded(...), so the category, instructions and requiredTools given here win over
 * any that the seed supplies.
 */
const BRIEF = {
  category: 'finance',
  instructions: STOCK_BRIEF_INSTRUCTIONS,
  requiredTools: [
    'get_stock_quote',
    'get_analyst_ratings',
    'get_company_news',
    'filter_unseen',
    'render_stock_brief',
    'output',
    'mark_seen',
  ],
};

/**
 * The playbookIndices below are positions in the playbooks array: 0 is the landing brief, 1 the
 * weekday one. Reordering or inserting a playbook means changing them too.
 */
export const STOCK_PACK: SolutionPack = {
  id: 'stock-watch',
  name: 'Stock Watch',
  tagline: 'A morning brief on the stocks you hold',
  description:
    'Gathers the price, the analyst consensus and the latest news for your tickers into one brief, and keeps a watchlist on Home. It reports; it never advises.',
  icon: 'chart-line',
  category: 'Finance',
  recommendedConnections: [FINANCE_APIS],
  // Keywords match inside words, and a shop's "stock" is its inventory.
  missionKeywords: [
    'stock market',
    'stock price',
    'my stocks',
    'stock portfolio',
    'ticker symbol',
    'watchlist',
  ],
  prerequisites: ['A free Finnhub API key (finnhub.io)'],
  agents: [
    {
      name: 'Portfolio Watch Analyst',
      role: 'Market researcher',
      description: 'Reports what prices, analysts and the news say about the stocks and ETFs that you track.',
      tools: [FINANCE_APIS],
      riskTolerance: 'low',
    },
  ],
  playbooks: [
    { ...seeded(STOCK_WATCH_SEMANTIC_PLAN, STOCK_WATCH_AUTHORING_REQUIREMENTS), ...BRIEF, isLanding: true },
    {
      ...seeded(STOCK_WATCH_SCHEDULED_SEMANTIC_PLAN, STOCK_WATCH_SCHEDULED_AUTHORING_REQUIREMENTS),
      ...BRIEF,
      description:
        'Write the brief every weekday without being asked: price, analyst consensus and news for each ticker.',
    },
  ],
  guidelines: [{ name: 'Reporting analyst views', rule: STOCK_ANALYST_GUIDELINE }],
  skills: [],
  playbookSources: [
    {
      mcpId: FINANCE_APIS,
      sourceTypeId: 'finance.api',
      label: 'Finnhub',
      playbookIndices: [0, 1],
      missingCredentialField: 'apiKey',
    },
  ],
  setupInputs: [
    {
      inputName: 'tickers',
      label: 'tickers',
      question: 'Which stocks and ETFs should the brief cover?',
      placeholder: 'AAPL, MSFT, VOO',
      saveLabel: 'Save tickers',
      format: 'ticker_list',
    },
  ],
};
