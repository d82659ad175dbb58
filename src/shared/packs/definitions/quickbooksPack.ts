/*
 * Builds the QuickBooks pack, in which four playbooks are reports and one logs an expense. The
 * reports go through `report`, which makes a plan and its requirements from a few fields and hands
 * both to `seeded`. The expense playbook is written out by hand and has no plan, so it rests on
 * its instructions.
 */
import { qbPlan, qbRequirements } from '../seeds/quickbooksSeeds.ts';
import type { Schedule } from '../seeds/seedBuilders.ts';
import type { SolutionPack, SolutionPlaybook } from '../solutionPack.ts';
import {
  QB_CASHFLOW_SNAPSHOT,
  QB_CASHFLOW_SNAPSHOT_INSTRUCTIONS,
  QB_FINANCIAL_SUMMARY,
  QB_FINANCIAL_SUMMARY_INSTRUCTIONS,
  QB_INTERACTION_GUIDELINE,
  QB_LOG_EXPENSE_INSTRUCTIONS,
  QB_MONTHLY_CLOSE,
  QB_MONTHLY_CLOSE_INSTRUCTIONS,
  QB_OUTPUT_GUIDELINE,
  QB_OVERDUE_INVOICES,
  QB_OVERDUE_INVOICES_INSTRUCTIONS,
  type QbReportText,
} from '../texts/quickbooksTexts.ts';
import { seeded } from './seeded.ts';

/**
 * What sets one report apart from the next. `title` becomes the playbook's name, by which it is
 * found in a workspace, so it must be unique among the playbooks of all packs.
 */
interface Report {
  title: string;
  text: QbReportText;
  instructions: string;
  /** The primary report first. */
  tools: [string, ...string[]];
  /**
   * Shown to the owner on the form, so it also says which period is taken when the field is left
   * empty.
   */
  periodLabel: string;
  scheduled?: Schedule;
}

/**
 * `options` holds `periodLabel` and `scheduled`, which pass through to the requirements; `seeded`
 * adds a trigger only if the cadence there is a schedule. The first tool is named in both the plan
 * and the requirements, and 'output' is added to the tools of every report. So "Overdue Invoices"
 * has 'get_aged_receivables' as its primary tool and requires that, 'search_invoices' and
 * 'output'.
 */
function report({ title, text, instructions, tools, ...options }: Report): SolutionPlaybook {
  const [primaryTool] = tools;
  return {
    ...seeded(
      qbPlan({ title, objective: text.objective, readGoal: text.read, draftGoal: text.write, primaryTool }),
      qbRequirements({ ...options, primaryTool, docLabel: title }),
    ),
    category: 'finance',
    instructions,
    requiredTools: [...tools, 'output'],
  };
}

/**
 * The monthly review runs on the 1st, when the month it covers by default has just ended. Its cron
 * line and its `humanLabel` state the same time separately, so they must be changed together. "Log
 * an Expense" sets `defaultAgentIndex` itself, since it does not pass through `seeded`, and has
 * neither a form nor a trigger. Keywords match as parts of the mission: 'invoice' also finds
 * "invoices", whereas 'expenses' does not find "expense".
 */
export const QUICKBOOKS_PACK: SolutionPack = {
  id: 'quickbooks-accountant',
  name: 'QuickBooks Accountant',
  tagline: 'Plain answers from your books',
  description:
    'Writes financial summaries, overdue invoice lists, cash snapshots and a month-end review from your QuickBooks Online data, and logs an expense once you approve it.',
  icon: 'calculator',
  category: 'Finance',
  recommendedConnections: ['quickbooks'],
  missionKeywords: ['quickbooks', 'bookkeeping', 'accounting', 'invoice', 'expenses', 'cash flow'],
  prerequisites: ['A QuickBooks Online company'],
  agents: [
    {
      name: 'QuickBooks Accountant',
      role: 'Accounting assistant',
      description:
        'Reads your QuickBooks Online reports, explains them, and logs the expenses that you approve.',
      tools: ['quickbooks'],
      riskTolerance: 'low',
    },
  ],
  playbooks: [
    {
      ...report({
        title: 'Financial Summary',
        text: QB_FINANCIAL_SUMMARY,
        instructions: QB_FINANCIAL_SUMMARY_INSTRUCTIONS,
        tools: ['get_profit_and_loss', 'get_cash_flow', 'get_balance_sheet'],
        periodLabel: 'Period (last month if empty)',
      }),
      isLanding: true,
    },
    report({
      title: 'Overdue Invoices',
      text: QB_OVERDUE_INVOICES,
      instructions: QB_OVERDUE_INVOICES_INSTRUCTIONS,
      tools: ['get_aged_receivables', 'search_invoices'],
      periodLabel: 'As of (today if empty)',
    }),
    report({
      title: 'Monthly Close Review',
      text: QB_MONTHLY_CLOSE,
      instructions: QB_MONTHLY_CLOSE_INSTRUCTIONS,
      tools: [
        'get_profit_and_loss',
        'get_cash_flow',
        'get_aged_receivables',
        'get_aged_payables',
        'search_accounts',
        'get_general_ledger',
      ],
      periodLabel: 'Month (last month if empty)',
      scheduled: { cron: '0 13 1 * *', timezone: 'UTC', humanLabel: 'Monthly on the 1st at 13:00 UTC' },
    }),
    report({
      title: 'Cash Flow Snapshot',
      text: QB_CASHFLOW_SNAPSHOT,
      instructions: QB_CASHFLOW_SNAPSHOT_INSTRUCTIONS,
      tools: ['get_cash_flow', 'search_accounts'],
      periodLabel: 'Period (this month to date if empty)',
    }),
    {
      name: 'Log an Expense',
      description: 'Draft an expense from your words or a receipt, and post it once you approve.',
      category: 'finance',
      instructions: QB_LOG_EXPENSE_INSTRUCTIONS,
      requiredTools: [
        'search_accounts',
        'search_vendors',
        'search_purchases',
        'create_purchase',
        'save_learning',
      ],
      defaultAgentIndex: 0,
    },
  ],
  guidelines: [
    { name: 'Working with QuickBooks', rule: QB_INTERACTION_GUIDELINE },
    { name: 'Writing QuickBooks reports', rule: QB_OUTPUT_GUIDELINE },
  ],
  skills: [],
  playbookSources: [],
};
