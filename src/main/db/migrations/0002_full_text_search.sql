-- One full-text index for each kind of thing that the owner and the agents search for. They keep no
-- copy of the texts, and find their entry of a row by its rowid, which stays the same for good.
-- Whoever rebuilds one of these tables must create its triggers again and fill its index anew.
-- A match in the first column counts ten times.
CREATE VIRTUAL TABLE fts_playbooks USING fts5(
  id UNINDEXED, name, description, instructions,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_playbooks (fts_playbooks, rank) VALUES ('rank', 'bm25(0, 10, 1, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_playbooks_insert AFTER INSERT ON playbooks BEGIN
  INSERT INTO fts_playbooks (rowid, id, name, description, instructions)
  VALUES (new.rowid, new.id, new.name, new.description, new.instructions);
END;
--> statement-breakpoint
CREATE TRIGGER fts_playbooks_update AFTER UPDATE OF name, description, instructions ON playbooks BEGIN
  DELETE FROM fts_playbooks WHERE rowid = old.rowid;
  INSERT INTO fts_playbooks (rowid, id, name, description, instructions)
  VALUES (new.rowid, new.id, new.name, new.description, new.instructions);
END;
--> statement-breakpoint
CREATE TRIGGER fts_playbooks_delete AFTER DELETE ON playbooks BEGIN
  DELETE FROM fts_playbooks WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_agents USING fts5(
  id UNINDEXED, name, role, description,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_agents (fts_agents, rank) VALUES ('rank', 'bm25(0, 10, 1, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_agents_insert AFTER INSERT ON agents BEGIN
  INSERT INTO fts_agents (rowid, id, name, role, description)
  VALUES (new.rowid, new.id, new.name, new.role, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_agents_update AFTER UPDATE OF name, role, description ON agents BEGIN
  DELETE FROM fts_agents WHERE rowid = old.rowid;
  INSERT INTO fts_agents (rowid, id, name, role, description)
  VALUES (new.rowid, new.id, new.name, new.role, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_agents_delete AFTER DELETE ON agents BEGIN
  DELETE FROM fts_agents WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_artifacts USING fts5(
  id UNINDEXED, name, content,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_artifacts (fts_artifacts, rank) VALUES ('rank', 'bm25(0, 10, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_artifacts_insert AFTER INSERT ON artifacts BEGIN
  INSERT INTO fts_artifacts (rowid, id, name, content)
  VALUES (new.rowid, new.id, new.name, blocknote_to_text(new.content, new.content_format));
END;
--> statement-breakpoint
CREATE TRIGGER fts_artifacts_update AFTER UPDATE OF name, content, content_format ON artifacts BEGIN
  DELETE FROM fts_artifacts WHERE rowid = old.rowid;
  INSERT INTO fts_artifacts (rowid, id, name, content)
  VALUES (new.rowid, new.id, new.name, blocknote_to_text(new.content, new.content_format));
END;
--> statement-breakpoint
CREATE TRIGGER fts_artifacts_delete AFTER DELETE ON artifacts BEGIN
  DELETE FROM fts_artifacts WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_knowledge_docs USING fts5(
  id UNINDEXED, title, content,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_knowledge_docs (fts_knowledge_docs, rank) VALUES ('rank', 'bm25(0, 10, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_docs_insert AFTER INSERT ON knowledge_docs BEGIN
  INSERT INTO fts_knowledge_docs (rowid, id, title, content)
  VALUES (new.rowid, new.id, new.title, blocknote_to_text(new.content, new.content_format));
END;
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_docs_update AFTER UPDATE OF title, content, content_format ON knowledge_docs BEGIN
  DELETE FROM fts_knowledge_docs WHERE rowid = old.rowid;
  INSERT INTO fts_knowledge_docs (rowid, id, title, content)
  VALUES (new.rowid, new.id, new.title, blocknote_to_text(new.content, new.content_format));
END;
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_docs_delete AFTER DELETE ON knowledge_docs BEGIN
  DELETE FROM fts_knowledge_docs WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_todos USING fts5(
  id UNINDEXED, title, description,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_todos (fts_todos, rank) VALUES ('rank', 'bm25(0, 10, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_todos_insert AFTER INSERT ON todos BEGIN
  INSERT INTO fts_todos (rowid, id, title, description)
  VALUES (new.rowid, new.id, new.title, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_todos_update AFTER UPDATE OF title, description ON todos BEGIN
  DELETE FROM fts_todos WHERE rowid = old.rowid;
  INSERT INTO fts_todos (rowid, id, title, description)
  VALUES (new.rowid, new.id, new.title, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_todos_delete AFTER DELETE ON todos BEGIN
  DELETE FROM fts_todos WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_skills USING fts5(
  id UNINDEXED, name, description, instructions,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_skills (fts_skills, rank) VALUES ('rank', 'bm25(0, 10, 1, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_skills_insert AFTER INSERT ON skills BEGIN
  INSERT INTO fts_skills (rowid, id, name, description, instructions)
  VALUES (new.rowid, new.id, new.name, new.description, blocknote_to_text(new.instructions, new.instructions_format));
END;
--> statement-breakpoint
CREATE TRIGGER fts_skills_update AFTER UPDATE OF name, description, instructions, instructions_format ON skills BEGIN
  DELETE FROM fts_skills WHERE rowid = old.rowid;
  INSERT INTO fts_skills (rowid, id, name, description, instructions)
  VALUES (new.rowid, new.id, new.name, new.description, blocknote_to_text(new.instructions, new.instructions_format));
END;
--> statement-breakpoint
CREATE TRIGGER fts_skills_delete AFTER DELETE ON skills BEGIN
  DELETE FROM fts_skills WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_memory_items USING fts5(
  id UNINDEXED, title, content, tags,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_memory_items (fts_memory_items, rank) VALUES ('rank', 'bm25(0, 10, 1, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_memory_items_insert AFTER INSERT ON memory_items BEGIN
  INSERT INTO fts_memory_items (rowid, id, title, content, tags)
  VALUES (new.rowid, new.id, new.title, blocknote_to_text(new.content, new.content_format), new.tags);
END;
--> statement-breakpoint
CREATE TRIGGER fts_memory_items_update AFTER UPDATE OF title, content, content_format, tags ON memory_items BEGIN
  DELETE FROM fts_memory_items WHERE rowid = old.rowid;
  INSERT INTO fts_memory_items (rowid, id, title, content, tags)
  VALUES (new.rowid, new.id, new.title, blocknote_to_text(new.content, new.content_format), new.tags);
END;
--> statement-breakpoint
CREATE TRIGGER fts_memory_items_delete AFTER DELETE ON memory_items BEGIN
  DELETE FROM fts_memory_items WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_connections USING fts5(
  id UNINDEXED, name, type, description,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_connections (fts_connections, rank) VALUES ('rank', 'bm25(0, 10, 1, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_connections_insert AFTER INSERT ON connections BEGIN
  INSERT INTO fts_connections (rowid, id, name, type, description)
  VALUES (new.rowid, new.id, new.name, new.type, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_connections_update AFTER UPDATE OF name, type, description ON connections BEGIN
  DELETE FROM fts_connections WHERE rowid = old.rowid;
  INSERT INTO fts_connections (rowid, id, name, type, description)
  VALUES (new.rowid, new.id, new.name, new.type, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_connections_delete AFTER DELETE ON connections BEGIN
  DELETE FROM fts_connections WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_knowledge_entities USING fts5(
  id UNINDEXED, canonical_name, aliases, summary,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_knowledge_entities (fts_knowledge_entities, rank) VALUES ('rank', 'bm25(0, 10, 1, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_entities_insert AFTER INSERT ON knowledge_entities BEGIN
  INSERT INTO fts_knowledge_entities (rowid, id, canonical_name, aliases, summary)
  VALUES (new.rowid, new.id, new.canonical_name, new.aliases, new.summary);
END;
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_entities_update AFTER UPDATE OF canonical_name, aliases, summary ON knowledge_entities BEGIN
  DELETE FROM fts_knowledge_entities WHERE rowid = old.rowid;
  INSERT INTO fts_knowledge_entities (rowid, id, canonical_name, aliases, summary)
  VALUES (new.rowid, new.id, new.canonical_name, new.aliases, new.summary);
END;
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_entities_delete AFTER DELETE ON knowledge_entities BEGIN
  DELETE FROM fts_knowledge_entities WHERE rowid = old.rowid;
END;
--> statement-breakpoint
CREATE VIRTUAL TABLE fts_knowledge_claims USING fts5(
  id UNINDEXED, statement, object_value,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_knowledge_claims (fts_knowledge_claims, rank) VALUES ('rank', 'bm25(0, 10, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_claims_insert AFTER INSERT ON knowledge_claims BEGIN
  INSERT INTO fts_knowledge_claims (rowid, id, statement, object_value)
  VALUES (new.rowid, new.id, new.statement, new.object_value);
END;
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_claims_update AFTER UPDATE OF statement, object_value ON knowledge_claims BEGIN
  DELETE FROM fts_knowledge_claims WHERE rowid = old.rowid;
  INSERT INTO fts_knowledge_claims (rowid, id, statement, object_value)
  VALUES (new.rowid, new.id, new.statement, new.object_value);
END;
--> statement-breakpoint
CREATE TRIGGER fts_knowledge_claims_delete AFTER DELETE ON knowledge_claims BEGIN
  DELETE FROM fts_knowledge_claims WHERE rowid = old.rowid;
END;
--> statement-breakpoint
-- The records among the feed's cards, while they are shown, with the texts of their payload.
CREATE VIRTUAL TABLE fts_feed_records USING fts5(
  id UNINDEXED, headline, teaser, payload,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_feed_records (fts_feed_records, rank) VALUES ('rank', 'bm25(0, 10, 1, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_feed_records_insert AFTER INSERT ON feed_items
WHEN new.record_type IS NOT NULL AND new.state = 'active' BEGIN
  INSERT INTO fts_feed_records (rowid, id, headline, teaser, payload)
  SELECT new.rowid, new.id, new.headline, new.teaser, (
    SELECT group_concat(atom, ' ')
    FROM json_tree(iif(json_valid(new.payload), new.payload, 'null'))
    WHERE type = 'text'
  );
END;
--> statement-breakpoint
CREATE TRIGGER fts_feed_records_update
AFTER UPDATE OF headline, teaser, payload, record_type, state ON feed_items BEGIN
  DELETE FROM fts_feed_records WHERE rowid = old.rowid;
  INSERT INTO fts_feed_records (rowid, id, headline, teaser, payload)
  SELECT new.rowid, new.id, new.headline, new.teaser, (
    SELECT group_concat(atom, ' ')
    FROM json_tree(iif(json_valid(new.payload), new.payload, 'null'))
    WHERE type = 'text'
  )
  WHERE new.record_type IS NOT NULL AND new.state = 'active';
END;
--> statement-breakpoint
CREATE TRIGGER fts_feed_records_delete AFTER DELETE ON feed_items BEGIN
  DELETE FROM fts_feed_records WHERE rowid = old.rowid;
END;
--> statement-breakpoint
-- Like the other full-text indexes. Most tools are described in English and owners write as they speak,
-- so "invoices" finds "invoice" here.
CREATE VIRTUAL TABLE fts_mcp_tool_index USING fts5(
  id UNINDEXED, name, description,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='porter unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_mcp_tool_index (fts_mcp_tool_index, rank) VALUES ('rank', 'bm25(0, 10, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_mcp_tool_index_insert AFTER INSERT ON mcp_tool_index BEGIN
  INSERT INTO fts_mcp_tool_index (rowid, id, name, description)
  VALUES (new.rowid, new.id, new.name, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_mcp_tool_index_update AFTER UPDATE OF name, description ON mcp_tool_index BEGIN
  DELETE FROM fts_mcp_tool_index WHERE rowid = old.rowid;
  INSERT INTO fts_mcp_tool_index (rowid, id, name, description)
  VALUES (new.rowid, new.id, new.name, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_mcp_tool_index_delete AFTER DELETE ON mcp_tool_index BEGIN
  DELETE FROM fts_mcp_tool_index WHERE rowid = old.rowid;
END;
--> statement-breakpoint
-- Like the other full-text indexes.
CREATE VIRTUAL TABLE fts_custom_tools USING fts5(
  id UNINDEXED, name, description,
  content='', contentless_delete=1, contentless_unindexed=1, tokenize='unicode61 remove_diacritics 2'
);
--> statement-breakpoint
INSERT INTO fts_custom_tools (fts_custom_tools, rank) VALUES ('rank', 'bm25(0, 10, 1)');
--> statement-breakpoint
CREATE TRIGGER fts_custom_tools_insert AFTER INSERT ON custom_tools BEGIN
  INSERT INTO fts_custom_tools (rowid, id, name, description)
  VALUES (new.rowid, new.id, new.name, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_custom_tools_update AFTER UPDATE OF name, description ON custom_tools BEGIN
  DELETE FROM fts_custom_tools WHERE rowid = old.rowid;
  INSERT INTO fts_custom_tools (rowid, id, name, description)
  VALUES (new.rowid, new.id, new.name, new.description);
END;
--> statement-breakpoint
CREATE TRIGGER fts_custom_tools_delete AFTER DELETE ON custom_tools BEGIN
  DELETE FROM fts_custom_tools WHERE rowid = old.rowid;
END;
--> statement-breakpoint
-- Writes the entries of the rows that are there already.
UPDATE playbooks SET name = name;--> statement-breakpoint
UPDATE agents SET name = name;--> statement-breakpoint
UPDATE artifacts SET name = name;--> statement-breakpoint
UPDATE knowledge_docs SET title = title;--> statement-breakpoint
UPDATE todos SET title = title;--> statement-breakpoint
UPDATE skills SET name = name;--> statement-breakpoint
UPDATE memory_items SET title = title;--> statement-breakpoint
UPDATE connections SET name = name;--> statement-breakpoint
UPDATE knowledge_entities SET canonical_name = canonical_name;--> statement-breakpoint
UPDATE knowledge_claims SET statement = statement;--> statement-breakpoint
UPDATE feed_items SET headline = headline;--> statement-breakpoint
UPDATE mcp_tool_index SET name = name;--> statement-breakpoint
UPDATE custom_tools SET name = name;
