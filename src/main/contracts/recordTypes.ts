import { service } from './service.ts';

export interface RecordTypeDescriptor {
  fields: { key: string; label: string; format: string }[];
}

/** The kinds of records that the cards of solution packs hold. */
export interface RecordTypes {
  getPackRecordType(recordType: string): RecordTypeDescriptor | undefined;
}

export const recordTypes = service<RecordTypes>('the record types of packs');
