import { z } from 'zod';

/** How a connection's server is reached. */
export const ConnectionConfigSchema = z.discriminatedUnion('transport', [
  /** A local program that the owner added. */
  z.object({
    transport: z.literal('stdio'),
    command: z.string(),
    args: z.array(z.string()).default([]),
    env: z.record(z.string(), z.string()).default({}),
  }),
  /** A remote server that the owner added by its address. */
  z.object({
    transport: z.literal('http'),
    url: z.string(),
    headers: z.record(z.string(), z.string()).default({}),
  }),
  /** A remote server that the owner signs in to. */
  z.object({
    transport: z.literal('remote'),
    url: z.string(),
    oauthClientId: z.string().optional(),
    integrationId: z.string().optional(),
  }),
  /** A server of the integration catalog that the application starts itself. */
  z.object({ transport: z.literal('builtin'), integrationId: z.string() }),
]);
export type ConnectionConfig = z.infer<typeof ConnectionConfigSchema>;

/** A database that is queried directly: its row names no server, and it offers no tools. */
export const isDatabaseConnection = ({ type, config }: { type: string; config: object }): boolean =>
  (type === 'postgres' || type === 'sqlite') && !('transport' in config);
