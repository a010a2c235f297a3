import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PICTURE_TIMEOUT_MS } from '../service/http.ts';
import { OTHER_LOGIN, signedInMember } from '../testing/member.ts';

/**
 * The first eight bytes are the PNG signature that `tickets.ts` looks for. `89` and `ff` are not
 * valid UTF-8 here, so a transfer that treated the picture as text would change it.
 */
const PNG = Uint8Array.from(Buffer.from('89504e470d0a1a0a0000000dff00', 'hex'));

test('a ticket is opened, answered, given a picture and closed', async (t) => {
  const { client } = await signedInMember(t);
  // The spaces around the body must be gone in the messages compared below, and the empty order id
  // must count as none.
  const { id } = await client.createTicket({
    category: 'SERVICE',
    body: ' 直播时字幕不显示，请帮忙看看 ',
    relatedOrderId: '',
  });
  await client.replyTicket(id, '补充：重启之后还是不显示');
  // The bytes are a PNG but claimed as JPEG. The client compares the two before it sends anything.
  await assert.rejects(client.uploadTicketAttachment(id, { mediaType: 'image/jpeg', bytes: PNG }), {
    code: 'TICKET_ATTACHMENT_INVALID',
  });
  const attachment = await client.uploadTicketAttachment(id, { mediaType: 'image/png', bytes: PNG });
  assert.deepEqual(await client.getTicketAttachment(id, attachment.id), { mediaType: 'image/png', bytes: PNG });
  const closed = await client.closeTicket(id);
  assert.deepEqual(
    closed.messages.map(({ body }) => body),
    ['直播时字幕不显示，请帮忙看看', '补充：重启之后还是不显示'],
  );
  assert.deepEqual(await client.listTickets(), [{ ...closed, status: 'CLOSED', attachments: [attachment] }]);
  await assert.rejects(client.replyTicket(id, '关闭之后不能再回复了吧'), { code: 'TICKET_CLOSED' });
});

test('a picture has a minute for a slow line, on its way there and back', async (t) => {
  const { client, clock, holdAnswer } = await signedInMember(t);
  const { id } = await client.createTicket({ category: 'SERVICE', body: '字幕很慢，请看这张截图' });
  // The request is started but not awaited, since its answer is held back. The clock moves only
  // once the request has arrived, so its time limit is already running, and stops one millisecond
  // short of that limit.
  async function slowly<Reply>(route: string, request: () => Promise<Reply>): Promise<Reply> {
    const answer = holdAnswer(route);
    const reply = request();
    await answer.arrived();
    clock.tick(PICTURE_TIMEOUT_MS - 1);
    answer.release();
    return reply;
  }
  const picture = { mediaType: 'image/png', bytes: PNG };
  const sent = await slowly('POST tickets/:id/attachments', () => client.uploadTicketAttachment(id, picture));
  const read = await slowly('GET tickets/:id/attachments/:id', () => client.getTicketAttachment(id, sent.id));
  assert.deepEqual(read, picture);
});

test('the staff may write at length, send a picture without a word, and add pictures beyond the limit', async (t) => {
  const { client, state } = await signedInMember(t);
  const { id } = await client.createTicket({ category: 'OTHER', body: '字幕窗口找不到了，怎么办' });
  // The rows are pushed straight into the service's stored ticket, past the checks that a member's
  // own request goes through.
  const { messages, attachments } = state.tickets[0]!.view;
  const at = '2026-11-01T00:00:00Z';
  for (const body of [null, '', '您'.repeat(5000)]) messages.push({ author: 'support', body: body as string, at });
  for (const place of [1, 2, 3, 4]) attachments.push({ id: `picture-${place}`, media_type: 'image/png', bytes: 14 });
  const [listed] = await client.listTickets();
  assert.deepEqual(listed, await client.getTicket(id));
  // The opening message has 12 characters. The null and the empty body both come out with length
  // 0, and the 5000 characters are not cut.
  assert.deepEqual(
    listed.messages.map(({ body }) => body.length),
    [12, 0, 0, 5000],
  );
  assert.equal(listed.attachments.length, 4);
});

test('a doubled click and a retry after a lost answer file one report', async (t) => {
  const { client, state } = await signedInMember(t);
  const app = { version: '', packaged: true };
  let builds = 0;
  // Each build changes and returns the same `app` object. The first report keeps version 1.0.1
  // only because the client clones it.
  const build = () => ({ app: Object.assign(app, { version: `1.0.${++builds}` }), schemaVersion: 1 });
  state.next['POST support-reports'] = { drop: true };
  // The second click comes while the first is still running and joins it, so `build` runs once and
  // both share the failure.
  const clicks = [client.submitSupportReport(build), client.submitSupportReport(build)];
  await Promise.all(clicks.map((click) => assert.rejects(click, { code: 'MEMBERSHIP_UNREACHABLE' })));
  // Changed between the failure and the retry: the retry must still send `packaged: true` from its
  // clone.
  app.packaged = false;
  assert.equal((await client.submitSupportReport(build)).ticketNo, 'T000001');
  // The success before this ended the attempt, so the same call now builds version 1.0.2 and gets
  // a ticket of its own.
  assert.equal((await client.submitSupportReport(build)).ticketNo, 'T000002');
  assert.deepEqual(
    state.tickets.map((ticket) => ticket.report),
    [
      { app: { version: '1.0.1', packaged: true }, schemaVersion: 1 },
      { app: { version: '1.0.2', packaged: false }, schemaVersion: 1 },
    ],
  );
});

test('after a failure, a later click sends a report of its own time', async (t) => {
  const { client, clock, state } = await signedInMember(t);
  const build = () => ({ schemaVersion: 1, generatedAt: new Date(clock.now()).toISOString() });
  state.next['POST support-reports'] = { code: 'SERVICE_UNAVAILABLE', status: 503 };
  await assert.rejects(client.submitSupportReport(build));
  // Three minutes exceed the two within which a failed report is sent again. The clock then stands
  // still, so `build()` below gives the same time as the report sent.
  clock.tick(3 * 60_000);
  await client.submitSupportReport(build);
  assert.deepEqual(state.tickets[0]?.report, build());
});

test("a report gathered for one account is not filed under the next one's", async (t) => {
  const { client, state } = await signedInMember(t);
  // The account changes while the report is being gathered, so the mark taken at the click is no
  // longer current when the report is ready.
  const submitted = client.submitSupportReport(() => client.logout().then(() => client.login(OTHER_LOGIN)));
  await assert.rejects(submitted, { code: 'MEMBERSHIP_REQUEST_STALE' });
  // The stale attempt is still pending, but its mark rules out a retry, so this builds a new
  // report for the second account.
  await client.submitSupportReport(() => ({ schemaVersion: 1 }));
  assert.deepEqual(
    state.tickets.map(({ accountId, report }) => [accountId, report]),
    [['account-other', { schemaVersion: 1 }]],
  );
});
