/*
 * Checks deal fees with and without Premium, including rounding and the minimum.
 */
import { expect, test } from "vitest"
import { dealFee } from "./deal-fee.ts"

// 99.99 at 150 basis points gives 1.49985, cut to 1.4998; half of that is under the minimum, so 1.
test.each([
  [250, {}, 2.5, 1.25],
  [100, {}, 1, 1],
  [10, {}, 1, 1],
  [0, {}, 1, 1],
  [500.55, {}, 5.0055, 2.5027],
  [123.4567, {}, 1.2345, 1],
  [99.99, { fee_bps: 150 }, 1.4998, 1],
])("for %d with %o it is %d, with Premium %d", (amount, fees, fee, withPremium) => {
  expect([dealFee(amount, fees, false), dealFee(amount, fees, true)]).toEqual([fee, withPremium])
})
