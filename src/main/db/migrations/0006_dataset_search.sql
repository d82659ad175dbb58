CREATE VIRTUAL TABLE fts_datasets USING fts5(
  id UNINDEXED, name, description,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_datasets (fts_datasets, rank) VALUES ('rank', 'bm25(0, 10, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_datasets_insert AFTER INSERT ON datasets BEGIN
  INSERT INTO fts_datasets (rowid, id, name, description) VALUES (new.rowid, new.id, new.name, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_datasets_update AFTER UPDATE OF name, description ON datasets BEGIN
  DELETE FROM fts_datasets WHERE rowid = old.rowid;
  INSERT INTO fts_datasets (rowid, id, name, description) VALUES (new.rowid, new.id, new.name, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_datasets_delete AFTER DELETE ON datasets BEGIN
  DELETE FROM fts_datasets WHERE rowid = old.rowid;
END;
