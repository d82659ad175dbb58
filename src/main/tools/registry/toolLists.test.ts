/*
 * Pins tool lists and side-effect classes to names written out by hand, so that a change made
 * elsewhere in the tool facts or room lists shows up as a failing test. The first table demands
 * equality in both directions, while the second only asks whether the names it lists have the
 * stated class. Both read their expected names from whitespace-separated text and look at the
 * exported lists and map directly, without going through the registry.
 */
import { expect, test } from 'vitest';
import { BUILT_IN_TOOL_IDS } from '#shared/agentVocabulary.ts';
import { toolsWhere } from '#shared/tools/index.ts';
import {
  PROGRAM_ROOM_BUILTIN_TOOLS,
  PROGRAM_ROOM_SESSION_TOOLS,
  PROGRAM_ROOM_SETUP_TOOLS,
} from '../rooms/roomTools.ts';
import { READ_ONLY_MODE_EXTRA_ALLOWED, SIDE_EFFECT_CLASS_OVERRIDES } from './sideEffectClasses.ts';

/**
 * Splitting on any run of whitespace lets a list wrap over indented lines. Without the trim,
 * leading whitespace would add an empty name. A blank text still yields one empty name, so it
 * cannot stand for an empty list.
 */
const words = (text: string): string[] => text.trim().split(/\s+/).toSorted();
/**
 * Spreading accepts sets as well as arrays and leaves the shared list in its own order. Duplicates
 * in an array survive.
 */
const names = (list: Iterable<string>): string[] => [...list].toSorted();

/** Permissions, rooms and tests of steps rest on these lists: a tool joins or leaves one only on purpose. */
test.each<[string, Iterable<string>, string]>([
  [
    'an agent may be given',
    BUILT_IN_TOOL_IDS,
    `create_plan update_plan report_progress spawn_sub_agent ask_user search_workspace run_playbook
    get_costs list_entities web_search update_todo update_playbook update_agent fetch_web
    compare_artifacts mcp_list_resources mcp_read_resource`,
  ],
  [
    'rooms may use',
    PROGRAM_ROOM_BUILTIN_TOOLS,
    `activate_tools ask_user request_review spawn_sub_agent create_plan update_plan report_progress
    complete_step cite_sources search_workspace get_entity list_entities search_artifact_content
    list_evidence search_evidence read_evidence note_evidence fetch_web web_search filter_unseen
    normalize_json normalize_text fold_records merge_records merge_records_v2 stage_record query_records
    list_collections finalize_records verify_records summarize_output remember_rule open_wall_tab
    publish_room_artifact propose_room_goal_task propose_workflow_web_access begin_program_work_session
    commit_program_work_batch complete_program_work_session publish_room_result save_room_next_action
    record_room_answers send_room_reply leave_card_unchanged finish_card_action consult_room_specialist
    scan_source start_source_review render_opportunities_digest render_stock_brief stage_opportunities
    start_rfp_proposal submit_expense_action book_receipts ask_setup_question request_room_connection
    propose_room_settings end_room_setup propose_company_facts save_setup_answer`,
  ],
  [
    'review a source',
    PROGRAM_ROOM_SESSION_TOOLS,
    'begin_program_work_session commit_program_work_batch complete_program_work_session scan_source',
  ],
  [
    'set a room up',
    PROGRAM_ROOM_SETUP_TOOLS,
    'ask_setup_question request_room_connection propose_room_settings end_room_setup',
  ],
  [
    'read-only work may use besides',
    READ_ONLY_MODE_EXTRA_ALLOWED,
    `summarize_output create_plan update_plan report_progress complete_step cite_sources ask_user
    request_review spawn_sub_agent filter_unseen`,
  ],
  [
    'every agent has',
    toolsWhere(({ isCore }) => isCore),
    'ask_user create_plan report_progress request_review search_workspace update_plan',
  ],
])('the tools that %s', (_, list, expected) => {
  // Both sides are sorted, so order is free, but a missing, additional or repeated name fails.
  expect(names(list)).toEqual(words(expected));
});

// A tool that is in the map but in none of these rows goes unnoticed here. The `read` row carries
// weight beyond this test: `isReadOnlyModeTool` admits tools of that class to tasks that may
// change nothing.
test.each([
  [
    'read',
    `web_search fetch_web search_workspace search_integration_tools search_artifact_content
    search_evidence read_evidence mcp_list_resources mcp_read_resource list_entities list_evidence
    list_collections get_entity get_costs query_records health_check_connection fetch_linked_content
    filter_unseen compare_artifacts normalize_text normalize_json tavily_search tavily_extract
    brave_web_search gmail_search gmail_read gmail_read_thread gmail_find_checked_reply
    gmail_list_labels calendar_list_events calendar_agenda drive_search drive_read_file query_dataset
    describe_dataset validate_dataset`,
  ],
  [
    'event',
    `propose_output_preview propose_sample_input report_progress cite_sources update_plan create_plan
    request_review complete_step revisit_step ask_user activate_tools review_plan`,
  ],
  [
    'write',
    `gmail_reply_checked gmail_mark_read gmail_mark_unread gmail_archive gmail_unarchive
    gmail_unsubscribe spawn_sub_agent consult_room_specialist create_document_spec
    create_document_outline update_document_outline update_todo update_playbook update_agent
    patch_document draft_document_section stage_record finalize_records emit_pack_record mark_seen
    note_evidence run_code run_playbook save_file save_learning use_credential import_dataset
    export_excel promote_dataset`,
  ],
])('the class "%s" is settled for its tools', (expected, list) => {
  // A name absent from the map gives undefined and is kept too, even in the `write` row, where the
  // registry's fallback would have hidden the gap.
  const others = words(list).filter((name) => SIDE_EFFECT_CLASS_OVERRIDES.get(name) !== expected);
  // Comparing with an empty list makes a failure name the culprits: were `gmail_archive` classed
  // as `read`, the `write` row would report `['gmail_archive']`.
  expect(others).toEqual([]);
});
