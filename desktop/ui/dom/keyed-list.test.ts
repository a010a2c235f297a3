/*
 * Checks that drawing a list again reuses what is already in the page, so that the focus and the
 * user's choice survive. The first test draws rows in several orders and counts the changes to the
 * page; the second refills a select whose options come and go.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageTests } from '../testing/page-tests.ts';
import type * as keyedList from './keyed-list.ts';
import type * as update from './update.ts';

const openPage = pageTests<typeof keyedList & typeof update>(import.meta, {
  modules: ['./keyed-list.ts', './update.ts'],
  body: '<main><p>还没有内容</p></main><select></select>',
});

test('rows keep their focus when they move, and an equal draw changes nothing', async (t) => {
  const { page, ui } = await openPage(t);
  const list = await ui.evaluateHandle(({ createKeyedList, setText, setAttributes, setHidden }) =>
    createKeyedList<string>(document.querySelector('main')!, {
      // "c" and "C" share a key, so the second draw must move and update the focused row instead
      // of building a new one.
      keyOf: (item) => item.toLowerCase(),
      placeholder: document.querySelector('p')!,
      createRow() {
        const element = document.createElement('button');
        return {
          element,
          update(item) {
            setText(setAttributes(element, { title: item, 'aria-label': null }), item);
            setHidden(element, item === 'd');
          },
        };
      },
    }),
  );
  await list.evaluate(({ draw }) => draw(['a', 'b', 'c']));
  await page.getByTitle('c').focus();
  await list.evaluate(({ draw }) => draw(['C', 'd', 'a']));
  // The text of hidden elements is included, so "d" appears although its row is hidden. The
  // placeholder does not, so it has left the element while there are rows.
  assert.equal(await page.textContent('main'), 'Cda');
  assert.equal(await page.textContent(':focus'), 'C');

  const changes = await list.evaluate(({ draw }) => {
    const observer = new MutationObserver(() => {});
    // Writing an attribute is recorded even when its value stays the same, so zero records means
    // that the setters compare before they write.
    observer.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
    draw(['C', 'd', 'a']);
    return observer.takeRecords().length;
  });
  assert.equal(changes, 0);

  await list.evaluate(({ draw }) => draw([]));
  assert.equal(await page.textContent('main'), '还没有内容');
});

test('a refilled select keeps its choice, or falls to its first usable option', async (t) => {
  const { ui } = await openPage(t);
  const choices = await ui.evaluate(({ setOptions }) => {
    const select = document.querySelector('select')!;
    const refill = (ids: string, chosen?: string) => {
      const options = Array.from(ids, (id) => ({ id, label: id, disabled: id === 'x' }));
      setOptions(select, options, chosen);
      return `${select.value} of ${select.textContent}`;
    };
    // "b" survives the second refill without being named. The third no longer has it and "x" is
    // disabled, so the choice falls to "c"; with no options the value is empty.
    return [refill('abc', 'b'), refill('bc'), refill('xcd'), refill('')];
  });
  assert.deepEqual(choices, ['b of abc', 'b of bc', 'c of xcd', ' of ']);
});
