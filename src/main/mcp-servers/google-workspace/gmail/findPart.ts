import { partsOf, type MessagePart } from '../mail/messagePart.ts';

/** The first part with that file name and with bytes to read. */
export const findPart = (payload: MessagePart, filename: string): MessagePart | undefined =>
  partsOf(payload).find(
    (part) => part.filename === filename && Boolean(part.body?.data || part.body?.attachmentId),
  );
