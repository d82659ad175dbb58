/*
 * Passes events of the bridge on to the stores of tool knowledge. Discovery clears cached
 * permissions, updates the search index and reads output fields from descriptions; closing empties
 * the index; a failed call may refresh the schemas; an answer adds to the observed shapes. The
 * steps handle their own database errors, so one that fails doesn't keep the next from running.
 */
import type { ContentBlock } from '@modelcontextprotocol/sdk/types.js';
import { isDbAvailable } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState, ToolObserver } from '../bridge/bridgeState.ts';
import { bareMcpToolName } from './names/toolNames.ts';
import { looksLikeArgValidationError, maybeRefreshSchemaOnArgErrors } from './refreshToolCache.ts';
import { runInferenceInBackground } from './shapes/inferredSchemas.ts';
import { recordObservedShapeForConnection } from './shapes/observedShapes.ts';
import { indexConnectionTools, removeFromToolIndex } from './toolIndex.ts';
import { clearPermissionCache } from './toolPermissions.ts';

const log = createLogger('tool-knowledge');

/** In characters. To read the keys of a longer output would hold everything else up. */
const LONGEST_JOURNALED_OUTPUT = 256 * 1024;

/** Keeps what is known of connections' tools in line with what happens on the bridge. Never fails. */
export const toolKnowledge: ToolObserver = {
  toolsDiscovered(state, connectionId, { cached, filteredTools }) {
    loadPermissions(state, connectionId);
    indexConnectionTools(connectionId, cached);
    runInferenceInBackground(connectionId, filteredTools);
  },
  connectionClosed(_state, connectionId) {
    // Only the index rows go; inferred and observed shapes stay stored.
    removeFromToolIndex(connectionId);
  },
  callFailed(state, connectionId, errorText) {
    if (looksLikeArgValidationError(errorText)) maybeRefreshSchemaOnArgErrors(state, connectionId);
  },
  callAnswered(state, connectionId, toolName, content) {
    // `toolName` is bare, so cached names are stripped before they are compared.
    const tool = state.toolCache
      .get(connectionId)
      ?.find(({ name }) => bareMcpToolName(name, connectionId) === toolName);
    // Checking the first block is enough, because the key extraction reads no other. An output
    // schema, even an empty one, ends the journaling here.
    if (!tool || tool.outputSchema || !mayHoldKeys(content[0])) return;
    recordObservedShapeForConnection(connectionId, toolName, tool.description, content);
  },
};

function loadPermissions(state: BridgeState, connectionId: string): void {
  if (!isDbAvailable()) return;
  try {
    clearPermissionCache(state, connectionId);
  } catch (err) {
    // Caught here so that indexing and inference still run.
    log.warn({ err, connectionId }, 'Permissions of a connection could not be read');
  }
}

/**
 * Text must begin with `[` or `{` after optional whitespace: `Found 3` is turned away before any
 * parsing or database work. A missing block gives false.
 */
const mayHoldKeys = (block: ContentBlock | undefined): boolean =>
  block?.type === 'text' && block.text.length <= LONGEST_JOURNALED_OUTPUT && /^\s*[[{]/.test(block.text);
