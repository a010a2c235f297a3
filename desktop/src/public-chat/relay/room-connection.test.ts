/*
 * Drives the chat service against a relay that can be told to misbehave, and follows the
 * connection state, the counters and the log. The clock moves only by `tick`, while socket events
 * take their own time. So a test first waits for the state that a timer belongs to and then ticks;
 * a tick that came before the timer was set would be lost. Faults are queued before the dials they
 * are to spoil.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { until } from '../../base/testing/until.ts';
import { chatRig } from '../testing/chat-rig.ts';

test('a relay that stays dead is tried five times; a minute on the line gives the tries back', async (t) => {
  const { service, relay, clock, details, reach, connect } = await chatRig(t);
  relay.dialFaults.push('drop-opening');
  await service.start();
  await reach('reconnecting');
  clock.tick(1000);
  await connect();
  // A minute is exactly what a line must last for its loss to reset the tries, so the delays below
  // begin at 1000 again.
  clock.tick(60_000);
  relay.dialFaults.push(...Array.from({ length: 5 }, () => 'drop-opening' as const));
  relay.dropAll();
  for (const [index, delay] of [1000, 2000, 5000, 10_000, 20_000].entries()) {
    // The count runs on where the tries begin anew: the first failed dial made it 1, so these five
    // make it 2 to 6.
    await until(() => service.snapshot().reconnectCount === index + 2);
    assert.equal(details('status').at(-1)?.retryInMs, delay);
    clock.tick(delay);
  }
  await reach('error');
  assert.match(service.snapshot().lastError, /有限重连已结束/);

  // The first call changes nothing, because the network was not known to be lost. The second turns
  // the error into 'reconnecting', and the return of the network then dials at once.
  for (const isUp of [true, false]) service.noteNetwork(isUp);
  assert.equal(service.snapshot().connectionState, 'reconnecting');
  service.noteNetwork(true);
  await reach('connected');
});

for (const triesLost of [4, 5])
  test(`the network returns after ${triesLost} tries, and the relay a little later: the tries begin anew`, async (t) => {
    const { service, relay, clock, logged, reach, connect } = await chatRig(t);
    await connect();
    // One fault more than tries lost, so the first dial after the network's return fails as well.
    relay.dialFaults.push(...Array.from({ length: triesLost + 1 }, () => 'drop-opening' as const));
    relay.dropAll();
    service.noteNetwork(false);
    for (const [index, delay] of [1000, 2000, 5000, 10_000, 20_000].entries()) {
      await until(() => service.snapshot().reconnectCount === index + 1);
      // With four tries lost, the 20-second timer is still running. The return only resets the
      // tries: that dial fails, and the next comes after 1000 instead of ending the run.
      if (index === triesLost) service.noteNetwork(true);
      clock.tick(delay);
    }
    // With all five lost during the outage, the state stays 'reconnecting' where it would
    // otherwise be 'error', and the return itself starts the dial.
    if (triesLost === 5) {
      await until(() => logged('reconnect_exhausted').length > 0);
      assert.equal(service.snapshot().connectionState, 'reconnecting');
      service.noteNetwork(true);
    }
    await until(() => service.snapshot().reconnectCount === 6);
    clock.tick(1000);
    await reach('connected');
  });

test('something goes to and fro in a quiet room too, because a proxy cuts an idle line', async (t) => {
  const { clock, lines, connect } = await chatRig(t, {}, {}, { pings: true });
  await connect();
  for (let ping = 0; ping < 5; ping++) {
    clock.tick(9000);
    await once(lines[0]!, 'pong');
  }
});

test('a line that dies without a close is left, but not while comments come and only the answers to pings are late', async (t) => {
  const { service, relay, clock, lines, connect } = await chatRig(t, {}, {}, { pings: true });
  await connect();
  clock.tick(9000);
  await once(lines[0]!, 'pong');
  // Hides all further answers from the connection. The first one had to arrive, since it turns the
  // count of unanswered pings from NaN to 0; NaN never reaches the limit.
  lines[0]!.removeAllListeners('pong');
  // Each comment sets the count back to 0 before the next ping makes it 1, so the limit of 2 is
  // not met.
  for (let said = 1; said <= 4; said++) {
    relay.say(`comment ${said}`);
    await until(() => service.snapshot().receivedCount === said);
    clock.tick(9000);
  }
  assert.equal(service.snapshot().connectionState, 'connected');
  // The loop's last tick already came after the last comment. Pings at 9 and 18 seconds of silence
  // bring the count to 2, and the one due at 27 gives up the line.
  let silentMs = 9000;
  await until(() => {
    clock.tick(9000);
    silentMs += 9000;
    return service.snapshot().connectionState === 'reconnecting';
  });
  assert.equal(silentMs, 27_000, 'a line that is dead for half a minute should be left');
});

test('a membership service that cannot be reached is a lost line, at the start and at a reconnect; a refusal is final', async (t) => {
  let failure: object | null = { message: '暂时无法连接会员服务', retryable: true };
  const requireConsent = async () => {
    if (failure) throw failure;
  };
  const { service, relay, clock, reach } = await chatRig(t, {}, { requireConsent });
  await service.start();
  await reach('reconnecting');
  failure = null;
  clock.tick(1000);
  await reach('connected');
  failure = { message: '暂时无法连接会员服务', retryable: true };
  relay.dropAll();
  await reach('reconnecting');
  // The line lasted less than a minute, so the tries go on with the second delay. The retryable
  // failure then leads to the third, 5000.
  clock.tick(2000);
  await until(() => service.snapshot().reconnectCount === 3);
  // Without `retryable` the same failure ends the run, and its message reaches the seller
  // unchanged.
  failure = { message: '请先阅读并完成该功能的单独同意' };
  clock.tick(5000);
  await reach('error');
  assert.equal(service.snapshot().lastError, '请先阅读并完成该功能的单独同意');
});

test('a membership service that never answers costs one try', async (t) => {
  let answer = Promise.withResolvers<void>().promise;
  const { service, clock, reach } = await chatRig(t, {}, { requireConsent: () => answer });
  void service.start();
  // Time may move only once a timer is pending, or the ten seconds would pass before the wait for
  // an answer is limited.
  await until(() => clock.pendingTimers > 0);
  clock.tick(10_000);
  await reach('reconnecting');
  answer = Promise.resolve();
  clock.tick(1000);
  await reach('connected');
});

test('a flood is dropped and counted, and the room stays; the next second is heard again', async (t) => {
  const { service, relay, clock, connect } = await chatRig(t);
  await connect();
  // The clock stands still, so all of them fall into one second: 50 are admitted and 950 dropped.
  for (let said = 0; said < 1000; said++) relay.say(`comment ${said}`);
  await until(() => service.snapshot().droppedCount === 950);
  assert.equal(service.snapshot().receivedCount, 50);
  clock.tick(1000);
  relay.say('hello');
  await until(() => service.snapshot().receivedCount === 51);
  // A second takes 524,288 bytes. Eight of these frames fit, and the ninth and tenth are dropped,
  // which makes 952. The eight count as neither received nor dropped, since they are no comments.
  for (let gifts = 0; gifts < 10; gifts++) relay.send({ event: 'gift', data: 'x'.repeat(60_000) });
  await until(() => service.snapshot().droppedCount === 952);
  clock.tick(1000);
  relay.say('hello again');
  await until(() => service.snapshot().receivedCount === 52);
  assert.equal(service.snapshot().connectionState, 'connected');
});

test('what the relay repeats after a reconnect takes no place from a comment that was missed', async (t) => {
  const { service, relay, clock, details, reach, connect } = await chatRig(t);
  const sayUpTo = (last: number) => {
    for (let said = 1; said <= last; said++) relay.say(`comment ${said}`, 'ann', `id-${said}`);
  };
  await connect();
  sayUpTo(50);
  await until(() => details('chat').length === 50);
  relay.dropAll();
  await reach('reconnecting');
  clock.tick(1000);
  await reach('connected');
  // The 50 known comments give their places back, which leaves room for the ten new ones.
  // Otherwise they would use up the second's 50 places.
  sayUpTo(60);
  await until(() => service.snapshot().receivedCount + service.snapshot().droppedCount === 110);
  assert.equal(details('chat').length, 60);
});

test('ids that are numbers, or empty under one of their names, still tell the room and a repeated comment', async (t) => {
  const { service, relay, logged, details, reach } = await chatRig(t);
  relay.dialFaults.push('no-room-info');
  await service.start();
  await until(() => logged('gateway_connected')[0]);
  relay.send({ event: 'roomInfo', roomId: 7_234_567_890, uniqueId: 'shop.one' });
  await reach('connected');
  const cases = [
    [{ msgId: 1 }, 'numbered'],
    [{ messageUuid: '', msgId: 'two' }, 'under its other name'],
    [{ msgId: 0 }, 'without any'],
  ] as const;
  for (const [ids, comment] of cases)
    for (let sent = 0; sent < 2; sent++) relay.send({ event: 'chat', data: { ...ids, comment } });
  // Repeats count as received, so all six do. Only an id reveals a repeat, and 0 stands for none,
  // so the last comment is shown twice.
  await until(() => service.snapshot().receivedCount === 6);
  assert.deepEqual(
    details('chat').map(({ text }) => text),
    ['numbered', 'under its other name', 'without any', 'without any'],
  );
});

test('empty frames without end leave the host free, and a frame of any size keeps the line', async (t) => {
  const { service, relay, clock, logged, connect } = await chatRig(t);
  await connect();
  // Above 5000 frames in a second the socket is paused, and the comment waits behind the rest.
  // Each tick below lets a further batch through.
  for (let sent = 0; sent < 50_000; sent++) relay.send('');
  relay.say('after the flood');
  await until(() => clock.pendingTimers === 1);
  assert.ok(service.snapshot().droppedCount < 50_000);
  await until(() => {
    clock.tick(1000);
    return service.snapshot().receivedCount === 1;
  });
  // One byte above the frame limit. Both frames are dropped without using up the byte budget, and
  // the larger one stays below the library's own limit of 8,388,608, which would close the line.
  relay.send('x'.repeat(65_537));
  relay.send('x'.repeat(3_000_000));
  relay.say('after them');
  await until(() => service.snapshot().receivedCount === 2);
  assert.deepEqual(
    logged('frame_rejected').map((detail) => detail?.reason),
    ['invalid-json', 'flood', 'oversize'],
  );
  assert.equal(service.snapshot().reconnectCount, 0);
});

test('it waits ten minutes for a stream to begin', async (t) => {
  const { service, relay, clock, reach } = await chatRig(t);
  relay.setRoom(null);
  await service.start();
  for (let minute = 1; minute <= 10; minute++) {
    await until(() => service.snapshot().reconnectCount === minute);
    clock.tick(60_000);
  }
  await reach('error');
  assert.match(service.snapshot().lastError, /等待开播已结束/);
  // The dials come at minute 0 and at minutes 1 to 9. At minute 10 the deadline has been reached,
  // and the attempt stops before it dials.
  assert.equal(relay.dials.length, 10);
});

for (const way of ['streamEnd', 'control', 'close'] as const)
  test(`a room that ended by ${way} stays refused, also after an end without a room`, async (t) => {
    const { service, relay, clock, logged, reach, connect } = await chatRig(t);
    await connect();
    relay.endStream(way);
    await reach('waiting');
    // This second line ends before it has a room. That must not erase the remembered one, or the
    // third line would enter the ended room again.
    relay.dialFaults.push('no-room-info');
    clock.tick(60_000);
    await until(() => logged('gateway_connected').length === 2);
    relay.endStream(way);
    await reach('waiting');
    clock.tick(60_000);
    assert.deepEqual(await until(() => logged('room_rejected')[0]), { reason: 'ended-room' });
    assert.equal(service.snapshot().connectionState, 'waiting');
  });

test('a wrong room and a refused key are final', async (t) => {
  const { service, relay, clock, reach, connect } = await chatRig(t);
  relay.dialFaults.push('other-channel');
  await service.start();
  await reach('error');
  assert.match(service.snapshot().lastError, /房间确认失败/);
  service.stop();
  await connect();
  relay.closeAll(4401);
  await reach('error');
  assert.match(service.snapshot().lastError, /鉴权失败/);
  // Nothing is scheduled any more, so a refused key is not tried again.
  assert.equal(clock.pendingTimers, 0);
});

test('rubbish is dropped and logged once, and a room that is never confirmed is left', async (t) => {
  const { service, relay, clock, logged } = await chatRig(t);
  relay.dialFaults.push('no-room-info');
  await service.start();
  await until(() => logged('gateway_connected')[0]);
  // The second '{' is not logged, as a line logs each reason once. 'null' is valid JSON without a
  // chat event, and the empty `comment` counts as present, so `text` is not looked at.
  for (const frame of ['{', '{', 'null', { event: 'chat', data: { comment: '', text: 'ignored' } }]) relay.send(frame);
  relay.say('early');
  await until(() => logged('frame_rejected').length === 4);
  assert.deepEqual(
    logged('frame_rejected').map((detail) => detail?.reason),
    ['invalid-json', 'non-chat', 'invalid-chat', 'room-unconfirmed'],
  );
  clock.tick(15_000);
  assert.partialDeepStrictEqual(service.snapshot(), { connectionState: 'reconnecting', receivedCount: 0 });
});

test('a stop leaves no socket, whatever its reason, and ends a start that still waits', async (t) => {
  const { service, relay, connect } = await chatRig(t);
  const starting = service.start();
  service.stop();
  assert.equal((await starting).running, false);
  // A start and a connect at the same time share one dial, and the start stopped above made none.
  await Promise.all([service.start(), connect()]);
  assert.equal(relay.dials.length, 1);
  // These 60 characters take 180 bytes, above the 123 that a close reason may have. The close
  // throws, and the socket must be terminated instead.
  service.stop('停'.repeat(60));
  await until(() => relay.openConnections() === 0);
});
