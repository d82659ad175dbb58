/*
 * Ties each demo program to the type of its records, the key of their status and the fields that
 * describe them. The table is the one source for which programs count as demos: the
 * `DemoProgramId` type comes from its keys, and `isDemoProgramId` tests against the same keys at
 * run time. A new entry therefore extends both.
 */
import type { RecordField } from '../packs/records/recordTypes.ts';

/** A record on the wall of a demo room. */
export interface DemoRecord {
  id: string;
  runId: string | null;
  headline: string;
  createdAt: string;
  payload: Record<string, unknown>;
}

export interface DemoRecordDescriptor {
  recordType: string;
  /** The field that says how a record stands. */
  statusKey: string;
  fields: readonly RecordField[];
}

const text = (key: string, label: string): RecordField => ({ key, label, format: 'text' });
const money = (key: string, label: string): RecordField => ({ key, label, format: 'currency' });
/**
 * One object that all four field lists share, so a change to it in place would show in each.
 */
const summary = text('summary', 'Summary');

/** The keys are programs. */
export const DEMO_RECORD_TYPES = {
  'kv-shipments': {
    recordType: 'kv_shipment',
    statusKey: 'health',
    fields: [text('lane', 'Lane'), text('carrier', 'Carrier'), money('exposure', 'At risk'), summary],
  },
  'kv-quotes': {
    recordType: 'kv_rfq',
    statusKey: 'status',
    fields: [text('lane', 'Lane'), text('equipment', 'Equipment'), money('rate', 'Rate sheet'), summary],
  },
  'kv-messages': {
    recordType: 'kv_message',
    statusKey: 'priority',
    fields: [text('sender', 'From'), text('reference', 'About'), summary],
  },
  'kv-books': {
    recordType: 'kv_ledger_item',
    statusKey: 'bucket',
    fields: [text('carrier', 'Carrier'), money('amount', 'Amount'), text('account', 'Account'), summary],
  },
} as const satisfies Record<string, DemoRecordDescriptor>;

export type DemoProgramId = keyof typeof DEMO_RECORD_TYPES;

/**
 * `Object.hasOwn` ignores inherited names such as `constructor`, which `in` would accept.
 */
export const isDemoProgramId = (id: string): id is DemoProgramId => Object.hasOwn(DEMO_RECORD_TYPES, id);
