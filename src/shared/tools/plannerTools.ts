/*
 * A table of facts about the planner's tools, with no code that runs a tool. index.ts spreads it
 * last into the list of built-in tools, from which lookups by name, the name type and the sorting
 * by `toolsWhere` are worked out. Class, desks, permission and the origin of an answer are
 * separate facts, so changing one leaves the others as they are. The tools at hand are there from
 * the first question on, while the ones for testing all steps, for `compile_plan` and for
 * `review_plan` wait on call.
 */
import type { ToolFacts } from './toolFacts.ts';

/**
 * Four entries share this one object: the three that revise, add or remove an operation, and
 * `revise_draft_playbook`. Rewording it rewords all four, so the owner reads the same line
 * whichever way the plan is changed.
 */
const CHANGES = { label: 'Change plan', running: 'Changing the plan', done: 'Changed the plan' };

/**
 * The keys stay literal through `as const`, which is what makes `BuiltInToolName` a union of
 * names, and `satisfies` still checks each entry against `ToolFacts`. A read tool without
 * `answerHolds` counts as holding a stranger's words, so `get_rehearsal_result` is treated
 * differently from the three read tools marked `own_text`.
 */
export const plannerTools = {
  get_authoring_state: {
    class: 'read',
    words: { label: 'Read draft', running: 'Reading the draft', done: 'Read the draft' },
    atHand: ['planner'],
    answerHolds: 'own_text',
  },
  propose_output_preview: {
    class: 'event',
    words: {
      label: 'Show sample result',
      running: 'Showing a sample of the result',
      done: 'Showed a sample of the result',
    },
    atHand: ['planner'],
    needsNoPermission: true,
  },
  propose_sample_input: {
    class: 'event',
    words: {
      label: 'Suggest values',
      running: 'Suggesting values to test with',
      done: 'Suggested values to test with',
    },
  },
  propose_semantic_plan: {
    class: 'write',
    atHand: ['planner'],
    words: { label: 'Write plan', running: 'Writing the plan', done: 'Wrote the plan' },
  },
  revise_semantic_operation: { class: 'write', atHand: ['planner'], words: CHANGES },
  add_semantic_operation: { class: 'write', atHand: ['planner'], words: CHANGES },
  remove_semantic_operation: { class: 'write', atHand: ['planner'], words: CHANGES },
  compile_semantic_plan: {
    class: 'write',
    atHand: ['planner'],
    words: { label: 'Check plan', running: 'Checking the plan', done: 'Checked the plan' },
  },
  answer_compile_question: {
    class: 'write',
    words: { label: 'Settle question', running: 'Settling a question', done: 'Settled a question' },
    atHand: ['planner'],
  },
  get_latest_compile_report: {
    class: 'read',
    words: {
      label: 'Read check',
      running: 'Reading what the check found',
      done: 'Read what the check found',
    },
    atHand: ['planner'],
    answerHolds: 'own_text',
  },
  build_step: {
    class: 'write',
    words: { label: 'Test step', running: 'Testing a step', done: 'Tested a step' },
    atHand: ['planner'],
  },
  get_build_status: {
    class: 'read',
    words: { label: 'Look at tests', running: 'Looking at the tests', done: 'Looked at the tests' },
    atHand: ['planner'],
    answerHolds: 'own_text',
  },
  get_rehearsal_result: {
    class: 'read',
    words: { label: 'Look at test run', running: 'Looking at the test run', done: 'Looked at the test run' },
    atHand: ['planner'],
  },
  revise_draft_playbook: { class: 'write', atHand: ['planner'], words: CHANGES },
  build_playbook: {
    class: 'write',
    words: { label: 'Test steps', running: 'Testing the steps', done: 'Tested the steps' },
    onCall: ['planner'],
  },
  compile_plan: {
    class: 'write',
    words: { label: 'Check plan', running: 'Checking the plan', done: 'Checked the plan' },
    onCall: ['planner'],
  },
  review_plan: {
    class: 'event',
    words: { label: 'Review plan', running: 'Reviewing the plan', done: 'Reviewed the plan' },
    onCall: ['planner'],
    needsNoPermission: true,
  },
} as const satisfies Record<string, ToolFacts>;
