export type ToolPermission = { allowed: true; warning?: string } | { allowed: false; reason: string };

/** What a connection was granted when it was installed. Only an explicit false forbids anything. */
export type PermissionManifest = Readonly<
  Partial<Record<'network' | 'filesystem' | 'exec' | 'env' | 'system', boolean>>
>;

/** May a connection's tool run at all? A warning does not stop the call. */
export function checkToolPermission(
  granted: PermissionManifest | null | undefined,
  toolAnnotations: { readOnlyHint?: boolean; destructiveHint?: boolean } | null | undefined,
  revoked: boolean,
): ToolPermission {
  if (revoked) return { allowed: false, reason: 'Connection has been revoked' };
  if (toolAnnotations?.readOnlyHint === true) return { allowed: true };
  if (!granted) {
    const warning = 'Custom MCP server tool requires approval — no permission manifest available';
    return { allowed: true, warning };
  }
  if (toolAnnotations?.destructiveHint === true && granted.exec === false) {
    return {
      allowed: false,
      reason: 'Destructive operation blocked: exec permission has been revoked',
    };
  }
  if (toolAnnotations?.readOnlyHint === false && granted.filesystem === false) {
    return {
      allowed: true,
      warning: 'Tool may modify files but filesystem permission is not granted',
    };
  }
  return { allowed: true };
}
