import { useConnectEntry } from '#renderer/connections/setup/useConnectEntry.tsx';
import { useConnections } from '#renderer/connections/queries.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { mayReadGmail } from '#shared/integrationTemplate.ts';
import { findUseCase } from '#shared/onboarding/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import type { Connection } from '#shared/schemas/connection.ts';

const GMAIL = 'google-workspace';
export const INBOX_PACK_ID = findUseCase('inbox')?.pack ?? '';
export const INBOX_ROUTE = `/programs/${INBOX_PROGRAM_ID}`;

/** One that may use the calendar only is of no use to the room. */
const isWorkingGmail = ({ status, revoked, config, oauthScopes }: Connection) =>
  status === 'connected' &&
  !revoked &&
  'integrationId' in config &&
  config.integrationId === GMAIL &&
  mayReadGmail(oauthScopes);

/** Brings the owner's Gmail into the Inbox room. */
export function useGmailFirstReview() {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const { client } = utils;
  const { connect, dialog } = useConnectEntry();
  const alreadyConnected = useConnections().data?.some(isWorkingGmail) ?? false;

  const findGmail = async () => (await client.connections.list.query()).find(isWorkingGmail);

  /** The room shows what is missing, so nothing here fails the connection that stands. */
  async function startReview(connectionId: string, wantsReview: boolean): Promise<boolean> {
    const room = { workspaceId, programId: INBOX_PROGRAM_ID };
    const start = async () =>
      wantsReview && (await client.programs.startFirstSourceReview.mutate(room)).requestId !== null;
    try {
      await client.programs.getRoomSession.mutate(room);
      if (await start()) return true;
      await client.programs.verifyEmailSource.mutate({ ...room, connectionId });
      return await start();
    } catch {
      return false;
    }
  }

  return {
    alreadyConnected,
    /** Asks for what signing in needs, where one press is not enough. */
    dialog,
    /** Whether the first review has started. Null: the owner is not signed in, and knows why. */
    async run(wantsReview: boolean): Promise<boolean | null> {
      if (!(await findGmail()) && !(await connect(GMAIL, 'Google Workspace', { notice: null }))) return null;
      const gmail = await findGmail();
      if (!gmail) return null;
      await client.solutionPacks.install.mutate({ workspaceId, packId: INBOX_PACK_ID });
      const isReviewing = await startReview(gmail.id, wantsReview);
      for (const group of [utils.connections.list, utils.solutionPacks.list, utils.programs, utils.playbooks])
        void group.invalidate();
      return isReviewing;
    },
  };
}
