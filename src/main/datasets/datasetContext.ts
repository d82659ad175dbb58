/** Who asks. */
export interface DatasetContext {
  workspaceId: string;
  runId?: string | undefined;
  sessionId?: string | undefined;
  signal?: AbortSignal | undefined;
  /** A file that the owner has just chosen in the system's dialog, and which may be read wherever it lies. */
  pickedPath?: string;
}
