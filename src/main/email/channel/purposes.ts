/** What a channel's mail is for. The program that works on it lies above, and registers itself here. */

export interface ChannelPurpose {
  /** Works on the stored messages and queues mail, once in each pass. It may store a trouble as the channel's `error`. */
  handle(channelId: string): Promise<void>;
  /** Whether this room can take mail for it. */
  servesRoom(workspaceId: string, programId: string): boolean;
}

export const CHANNEL_PURPOSES = ['expense_intake'] as const;

const registered = new Map<string, ChannelPurpose>();

/** The returned function takes it back. */
export function registerChannelPurpose(name: (typeof CHANNEL_PURPOSES)[number], purpose: ChannelPurpose) {
  registered.set(name, purpose);
  return (): void => void registered.delete(name);
}

export const channelPurpose = (name: string): ChannelPurpose | undefined => registered.get(name);

export const roomTakesEmail = (workspaceId: string, programId: string): boolean =>
  registered.values().some((purpose) => purpose.servesRoom(workspaceId, programId));

/** The mail that goes unread while a link is broken. */
export const missesOf = (name: string): string => (name === 'expense_intake' ? 'Emailed receipts' : 'Emails');
