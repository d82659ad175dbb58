import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import {
  configOf,
  isRemoteIntegration,
  isServerAuthIntegration,
  refusedAccess,
  type CatalogEntry,
} from '#shared/integrationTemplate.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { Connection } from '#shared/schemas/connection.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { counted, isOfEntry } from '../queries.ts';
import { isCustom } from './customServer.ts';
import { fieldsOf, type FieldValues } from './fieldValues.ts';

export interface SetupTarget {
  entry: CatalogEntry;
  /** The entry's own without it. */
  name?: string;
  /** The one that is edited or signed in again. Without it one is added. */
  connection?: Connection;
  /** What tells the owner that a sign-in went well. Null: the caller does. */
  notice?: string | null;
}

const LONG_NOTICE_MS = 20_000;

export interface DeviceCode {
  userCode: string;
  verificationUri: string;
}

/** Whether the owner can sign in without first bringing an OAuth client of their own. */
export const canSignIn = (entry: CatalogEntry): boolean =>
  (isRemoteIntegration(entry) && !fieldsOf(entry).some(({ required }) => required)) ||
  isServerAuthIntegration(entry) ||
  Boolean(entry.hasEmbeddedOAuth);

export const usesDeviceCode = (entry: CatalogEntry): boolean =>
  Boolean(entry.hasEmbeddedOAuth && entry.oauth?.deviceCodeUrl);

const messageOf = (error: unknown, otherwise: string) =>
  (error instanceof Error && error.message) || otherwise;

/** Left by a sign-in that failed, or made for a pack and still waiting for one. */
const neverWorked = ({ status, toolCount, lastUsed }: Connection) =>
  status !== 'connected' && toolCount === 0 && !lastUsed;

/**
 * Every way to bring a connection up. Each tells the owner what came of it, never throws, and answers whether it
 * worked. Another try goes on with the connection that the failed one left. A form shows a failure itself, since the
 * reason is needed for as long as it is open.
 */
export function useConnectionSetup(onFailure: (reason: string) => void = toast.error) {
  const utils = api.useUtils();
  const procedures = utils.client.connections;
  const [isPending, setPending] = useState(false);
  const [deviceCode, setDeviceCode] = useState<DeviceCode>();
  const lastTry = useRef<{ entryId: string; id: string }>(undefined);

  async function attempt(otherwise: string, steps: () => Promise<string | undefined>): Promise<boolean> {
    setPending(true);
    try {
      const success = await steps();
      if (success) toast.success(success);
      lastTry.current = undefined;
      return true;
    } catch (error) {
      onFailure(messageOf(error, otherwise));
      return false;
    } finally {
      await utils.connections.invalidate();
      setDeviceCode(undefined);
      setPending(false);
    }
  }

  async function leftOver({ entry, name = entry.name }: SetupTarget): Promise<Connection | undefined> {
    const connections = await procedures.list.query();
    const tried = lastTry.current?.entryId === entry.id ? lastTry.current.id : undefined;
    return (
      connections.find(({ id }) => id === tried) ??
      connections.find((one) => isOfEntry(one.config, entry) && one.name === name && neverWorked(one))
    );
  }

  async function idOf(target: SetupTarget, config = configOf(target.entry)): Promise<string> {
    const { entry, connection, name = connection?.name ?? entry.name } = target;
    const row =
      connection ??
      (await leftOver(target)) ??
      (await procedures.create.mutate({
        name,
        type: isCustom(entry) ? 'Custom' : entry.name,
        description: entry.description,
        status: 'disconnected',
        config,
      }));
    if (!connection) lastTry.current = { entryId: entry.id, id: row.id };
    if (row.name !== name) await procedures.rename.mutate({ id: row.id, name });
    return row.id;
  }

  const nameOf = ({ name, connection, entry }: SetupTarget) => name ?? connection?.name ?? entry.name;

  async function signInThroughServer(
    id: string,
    toolName: string,
    credentials: FieldValues,
  ): Promise<string | undefined> {
    await procedures.configure.mutate({ id, credentials });
    const said = firstText((await procedures.callTool.mutate({ id, toolName })).result);
    const address = /https?:\/\/[^\s"'<>]+/.exec(said)?.[0];
    if (!address) return void toast.info(said || 'Auth tool called — check the MCP server logs');
    window.open(address, '_blank', 'noopener');
    return 'Browser opened for authentication — complete sign-in there';
  }

  /** Whoever presses "Continue" on Google's page without a tick is signed in all the same, and agents see no mail. */
  async function tellWhatIsRefused({ entry }: SetupTarget, id: string): Promise<boolean> {
    if (!entry.oauth?.refusable) return false;
    const signedIn = (await procedures.list.query()).find((one) => one.id === id);
    const refused = refusedAccess(entry, signedIn?.oauthScopes);
    const notice = `refused-access:${id}`;
    if (!refused) toast.dismiss(notice);
    else {
      toast.warning(`${entry.name} is connected, but agents cannot ${refused}`, {
        description:
          'It was not ticked on the page where you signed in. To allow it, press “Reconnect” under Settings > Connections.',
        id: notice,
        duration: LONG_NOTICE_MS,
      });
    }
    return refused !== undefined;
  }

  return {
    isPending,
    /** What the owner has to type on the provider's page, for as long as that is waited for. */
    deviceCode,

    /** Adds a connection, or saves the changes to one, and connects it. */
    save: (target: SetupTarget, setup: { config?: ConnectionConfig; credentials?: FieldValues }) =>
      attempt(target.connection ? 'Failed to reconfigure' : 'Failed to connect', async () => {
        const { config = configOf(target.entry), credentials } = setup;
        await procedures.configure.mutate({ id: await idOf(target, config), config, credentials });
        return `${nameOf(target)} ${target.connection ? 'reconfigured' : 'connected'}`;
      }),

    /** Adds an entry under its own name. */
    install: (entry: CatalogEntry, credentials?: FieldValues) =>
      attempt('Failed to connect', async () => {
        const row = await leftOver({ entry });
        if (row) await procedures.configure.mutate({ id: row.id, config: configOf(entry), credentials });
        else await procedures.installFromCatalog.mutate({ integrationId: entry.id, credentials });
        return `${entry.name} connected`;
      }),

    /** For an entry that `canSignIn`, and for a connection that has signed in before. */
    signIn(target: SetupTarget, credentials: FieldValues = {}) {
      const { entry } = target;
      const isRemote = isRemoteIntegration(entry);
      const otherwise = usesDeviceCode(entry) ? 'Failed to start device flow' : 'Failed to start OAuth';
      return attempt(isRemote ? 'Failed to start remote OAuth' : otherwise, async () => {
        const id = await idOf(target);
        if (entry.serverAuth) return signInThroughServer(id, entry.serverAuth.toolName, credentials);
        if (usesDeviceCode(entry)) {
          setDeviceCode(await procedures.startDeviceOAuth.mutate({ id }));
          const { toolCount } = await procedures.completeDeviceOAuth
            .mutate({ id })
            .catch((cause: unknown) => {
              throw new Error(messageOf(cause, 'Device flow authorization failed'), { cause });
            });
          return `Connected via ${entry.name} — ${counted(toolCount, 'tool')} available`;
        }
        await (isRemote ? procedures.startRemoteOAuth : procedures.startEmbeddedOAuth).mutate({ id });
        if (await tellWhatIsRefused(target, id)) return undefined;
        return target.notice === null ? undefined : (target.notice ?? `${nameOf(target)} connected`);
      });
    },

    signInWithClient: (target: SetupTarget, client: { clientId: string; clientSecret: string }) =>
      attempt('Failed to start OAuth', async () => {
        const id = await idOf(target);
        await procedures.startOAuth.mutate({ id, ...client });
        return (await tellWhatIsRefused(target, id)) ? undefined : `${nameOf(target)} connected`;
      }),

    /** Connects with what is stored. */
    reconnect: ({ id, name }: Connection) =>
      attempt('Failed to connect', async () => {
        await procedures.test.mutate({ id });
        return `${name} connected`;
      }),
  };
}

function firstText(content: unknown): string {
  const items: unknown[] = Array.isArray(content) ? content : [];
  const text = items.filter(isRecord).find(({ type }) => type === 'text')?.text;
  return typeof text === 'string' ? text : '';
}
