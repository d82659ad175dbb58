/*
 * Describes the tools that calculate, judge, and bring in, query or export data. Each key is a
 * tool's name, and its entry is plain data that calls nothing: whether the tool reads or writes,
 * where it is offered, the words for its progress and the kind of answer it gives.
 */
import type { ToolFacts } from './toolFacts.ts';

/**
 * Where a tool is at hand differs by kind of run: query_dataset is at hand in chat and on call in
 * a run, llm_judgment the other way round. The tools that import, describe, query and validate a
 * dataset declare stored texts in their answers; promote_dataset declares nothing of the kind.
 * Entries without a setting, such as export_excel, are valid too, so code that reads this table
 * must allow for its absence. As const makes the lists read-only.
 */
export const dataTools = {
  run_code: {
    class: 'write',
    atHand: ['chat', 'run'],
    words: { label: 'Run code', running: 'Running code', done: 'Ran code' },
    setting: { category: 'data', name: 'Run code', does: 'Calculates with a small program in a sandbox.' },
    synonyms: ['execute_code', 'run_script'],
    answersWith: 'code_result',
  },
  llm_judgment: {
    class: 'read',
    answerHolds: 'own_text',
    atHand: ['run', 'workflow'],
    onCall: ['chat'],
    words: { label: 'Weigh up', running: 'Weighing it up', done: 'Weighed it up' },
    inPlans: ['extractor', 'staging_consumer'],
    answersWith: 'data',
    inLearnedWork: 'rank',
  },
  import_dataset: {
    class: 'write',
    words: { label: 'Import data', running: 'Importing the data', done: 'Imported the data' },
    answerHolds: 'stored_texts',
    onCall: ['chat', 'run'],
    setting: {
      category: 'data',
      name: 'Import a dataset',
      does: 'Turns a table into a dataset that can be queried.',
    },
  },
  describe_dataset: {
    class: 'read',
    answerHolds: 'stored_texts',
    onCall: ['chat', 'run'],
    words: { label: 'Describe data', running: 'Looking at the data', done: 'Looked at the data' },
    setting: {
      category: 'data',
      name: 'Describe a dataset',
      does: 'Reads the columns and the size of a dataset.',
    },
  },
  query_dataset: {
    class: 'read',
    answerHolds: 'stored_texts',
    atHand: ['chat'],
    onCall: ['run'],
    words: { label: 'Query data', running: 'Querying the data', done: 'Queried the data' },
    setting: {
      category: 'data',
      name: 'Query a dataset',
      does: 'Answers a question from the rows of a dataset.',
    },
    inPlans: ['internal_search'],
  },
  validate_dataset: {
    class: 'read',
    words: { label: 'Check data', running: 'Checking the data', done: 'Checked the data' },
    onCall: ['chat', 'run'],
    answerHolds: 'stored_texts',
  },
  promote_dataset: {
    class: 'write',
    words: { label: 'Keep data', running: 'Keeping the data', done: 'Kept the data' },
    onCall: ['chat', 'run'],
  },
  export_excel: {
    class: 'write',
    onCall: ['chat', 'run'],
    words: { label: 'Export to Excel', running: 'Exporting to Excel', done: 'Exported to Excel' },
    answersWith: 'data',
  },
} as const satisfies Record<string, ToolFacts>;
