import { expect, test } from 'vitest';

import { maskSecrets } from './maskSecrets.ts';

test.each([
  ['a key by its shape', 'bad key sk-ant-abcdefgh12345678!', [], 'bad key ***!'],
  ['a key that the vendor shortened', 'key provided: sk-pr****9f2K.', [], 'key provided: ***.'],
  ['no word after "Bearer"', 'Add Bearer authentication.', [], 'Add Bearer authentication.'],
  ['a bearer token', 'header "Bearer abc.def-ghi" refused', [], 'header "Bearer ***" refused'],
  [
    'a header that was refused because of a line break',
    '"first\nsecond" is an invalid header value.',
    [],
    '"***" is an invalid header value.',
  ],
  ['a key in an address', 'GET /v1?key=hidden1&x=2 failed', [], 'GET /v1?key=***&x=2 failed'],
  [
    'a known key quoted with a line break',
    'bad value "plain1\\nplain2"',
    ['plain1\nplain2'],
    'bad value "***"',
  ],
  [
    'one half of a known key that contains a line break',
    'near plain2',
    ['plain1\nplain2'],
    'near ***',
  ],
  ['a known key with half a character', 'bad "plain1\ud83c"', ['plain1\ud83c'], 'bad "***"'],
  [
    'text without any secret',
    'HTTP 500 from the server',
    [undefined, ''],
    'HTTP 500 from the server',
  ],
])('%s', (_name, text, known, expected) => {
  expect(maskSecrets(text, known)).toBe(expected);
});
