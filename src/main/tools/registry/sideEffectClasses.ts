import { SideEffectTypeSchema, isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import type { SideEffectClass } from './toolDefinition.ts';

/** Nothing for a value that is no known side effect. */
export function sideEffectToClass(value: unknown): SideEffectClass | undefined {
  const { data } = SideEffectTypeSchema.safeParse(value);
  if (!data) return undefined;
  return isReadOnlySideEffect(data) ? 'read' : 'write';
}

const namesByClass: Record<SideEffectClass, string> = {
  read: `
    web_search fetch_web search_workspace search_integration_tools search_artifact_content search_evidence
    read_evidence mcp_list_resources mcp_read_resource list_entities list_evidence list_collections get_entity
    get_costs query_records health_check_connection fetch_linked_content filter_unseen compare_artifacts
    normalize_text normalize_json tavily_search tavily_extract brave_web_search gmail_search gmail_read
    gmail_read_thread gmail_find_checked_reply gmail_list_labels calendar_list_events calendar_agenda
    drive_search drive_read_file query_dataset describe_dataset validate_dataset`,
  event: `
    propose_output_preview propose_sample_input report_progress cite_sources update_plan create_plan
    request_review complete_step revisit_step ask_user activate_tools review_plan`,
  // Some change nothing by themselves and stand here so that testing a step with them asks first: a
  // sub-agent works on its own, a secret would reach the trace.
  write: `
    gmail_reply_checked gmail_mark_read gmail_mark_unread gmail_archive gmail_unarchive gmail_unsubscribe
    spawn_sub_agent consult_room_specialist create_document_spec create_document_outline update_document_outline update_todo
    update_playbook update_agent patch_document draft_document_section stage_record finalize_records
    emit_pack_record mark_seen note_evidence run_code run_playbook save_file save_learning use_credential
    import_dataset export_excel promote_dataset`,
};

const words = (text: string) => text.trim().split(/\s+/);

/** Settles the class of a tool, also of a connection's under its bare name, before its side effects are asked. */
export const SIDE_EFFECT_CLASS_OVERRIDES: ReadonlyMap<string, SideEffectClass> = new Map([
  ...words(namesByClass.read).map((name) => [name, 'read'] as const),
  ...words(namesByClass.event).map((name) => [name, 'event'] as const),
  ...words(namesByClass.write).map((name) => [name, 'write'] as const),
]);

/** Allowed beside every `read` tool while a task may change nothing. */
export const READ_ONLY_MODE_EXTRA_ALLOWED: ReadonlySet<string> = new Set([
  'summarize_output',
  'create_plan',
  'update_plan',
  'report_progress',
  'complete_step',
  'cite_sources',
  'ask_user',
  'request_review',
  // The child inherits the mode from its parent.
  'spawn_sub_agent',
  'filter_unseen',
]);
