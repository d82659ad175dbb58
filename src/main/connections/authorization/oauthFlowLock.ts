const activeOAuthFlows = new Set<string>();

/** Lets one sign-in or reconfiguration of a connection run at a time; a second one fails at once. */
export async function withOAuthFlowLock<Result>(
  connectionId: string,
  run: () => Promise<Result>,
): Promise<Result> {
  if (activeOAuthFlows.has(connectionId)) {
    throw new Error(
      'An OAuth flow is already in progress for this connection. Please wait or cancel it first.',
    );
  }
  activeOAuthFlows.add(connectionId);
  try {
    return await run();
  } finally {
    activeOAuthFlows.delete(connectionId);
  }
}
