/*
 * Checks which unconfirmed facts reach the company material of a proposal. A room message is
 * recorded, candidates with quotes are stored beside it, and the material is read without an order
 * and then with one.
 */
import { expect, test } from 'vitest';
import { getDb, knowledgeEntities, timestamp } from '#main/db/index.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { getRoomSession } from '#main/rooms/definitions/index.ts';
import { recordRoomRequest } from '#main/rooms/requests/index.ts';
import { generateId } from '#shared/ids.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { companyMaterialOf } from './companyMaterial.ts';

useTestDatabase();

test('what the owner has typed stands there in their words, with what it is, and never beside an order that says it', () => {
  const { workspaceId } = addRoom({ programId: 'rfp' });
  const { roomId } = getRoomSession(workspaceId, 'rfp');
  const objective = 'References: Dell Medical School 2022. Our license is 18664.';
  const request = { id: 'r', clientRequestId: generateId(), kind: 'conversation', runId: 'run' };
  recordRoomRequest({ ...request, roomId, workspaceId, objective });
  const now = timestamp();
  const shared = { workspaceId, createdAt: now, updatedAt: now, lastSeenAt: now };
  const candidate = (type: 'project' | 'certification' | 'product', name: string, quote: string) => ({
    ...shared,
    id: name,
    type,
    canonicalName: name,
    status: 'candidate' as const,
    summary: `“${quote}”`,
  });
  // The first two quotes stand word for word in the recorded message. The third does not, so
  // Rockets must not appear.
  getDb()
    .insert(knowledgeEntities)
    .values([
      candidate('project', 'Dell Medical School', 'Dell Medical School 2022'),
      candidate('certification', 'License', 'Our license is 18664'),
      candidate('product', 'Rockets', 'a page said that they build rockets'),
    ])
    .run();
  const past = "Past Performance, in the owner's words: Dell Medical School 2022";
  const license = "Certifications, in the owner's words: Our license is 18664";
  // Sorted because the order of the lines is not what is tested.
  expect(companyMaterialOf(workspaceId).split('\n').toSorted()).toEqual([license, past]);
  // The doubled space in the order is evened out before the comparison, so the license counts as
  // told and only the project remains.
  expect(companyMaterialOf(workspaceId, 'Draft it.\nOur license  is 18664!')).toBe(past);
});
