import type { ToolFacts } from './toolFacts.ts';

const CHANGES = { label: 'Change plan', running: 'Changing the plan', done: 'Changed the plan' };

export const plannerTools = {
  get_authoring_state: { class: 'read', atHand: ['planner'], answerHolds: 'own_text' },
  propose_output_preview: { class: 'event', atHand: ['planner'], needsNoPermission: true },
  propose_sample_input: { class: 'event' },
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
  answer_compile_question: { class: 'write', atHand: ['planner'] },
  get_latest_compile_report: { class: 'read', atHand: ['planner'], answerHolds: 'own_text' },
  build_step: { class: 'write', atHand: ['planner'] },
  get_build_status: { class: 'read', atHand: ['planner'], answerHolds: 'own_text' },
  get_rehearsal_result: { class: 'read', atHand: ['planner'] },
  revise_draft_playbook: { class: 'write', atHand: ['planner'], words: CHANGES },
  build_playbook: { class: 'write', onCall: ['planner'] },
  compile_plan: { class: 'write', onCall: ['planner'] },
  review_plan: { class: 'event', onCall: ['planner'], needsNoPermission: true },
} as const satisfies Record<string, ToolFacts>;
