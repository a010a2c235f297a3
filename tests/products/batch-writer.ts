// Imports the same products again and again until it is killed, and prints the revision of each finished batch.
import { writeSync } from 'node:fs';
import { createProductKnowledgeStore } from '../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { importAll, numberedProduct } from '../../desktop/src/product-knowledge/testing/products.ts';

const [databasePath, count] = process.argv.slice(2);
const store = createProductKnowledgeStore({ databasePath });
const products = Array.from({ length: Number(count) }, (_, number) => numberedProduct(number));
for (;;) writeSync(1, `${importAll(store, products).revision}\n`);
