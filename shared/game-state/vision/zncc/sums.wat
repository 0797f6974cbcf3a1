;; Adds up a place in a picture for the correlation with a template, whose rows are padded to 16 pixels. 8 levels come
;; first, then 8 masks (-1 counts, 0 doesn't), in 16-bit words. `scripts/make-wasm-code.mjs` compiles it.
(module
  (memory (export "memory") 1)
  ;; Writes three doubles to $out: the sum of the picture's levels, of their squares, and of their products with the template's.
  ;; A row is at most 2048 pixels long: its levels are added up in words.
  (func (export "sums")
    (param $place i32) (param $stride i32) (param $template i32) (param $width i32) (param $height i32) (param $out i32)
    (local $sum f64) (local $squares f64) (local $products f64)
    (local $rowSum v128) (local $rowSquares v128) (local $rowProducts v128)
    (local $first v128) (local $second v128) (local $at i32) (local $end i32)
    (loop $rows
      (local.set $rowSum (v128.const i32x4 0 0 0 0))
      (local.set $rowSquares (v128.const i32x4 0 0 0 0))
      (local.set $rowProducts (v128.const i32x4 0 0 0 0))
      (local.set $at (local.get $place))
      (local.set $end (i32.add (local.get $place) (local.get $width)))
      (loop $columns
        (local.set $first (v128.and (v128.load8x8_u (local.get $at)) (v128.load offset=16 (local.get $template))))
        (local.set $second (v128.and (v128.load8x8_u offset=8 (local.get $at)) (v128.load offset=48 (local.get $template))))
        (local.set $rowSum (i16x8.add (local.get $rowSum) (i16x8.add (local.get $first) (local.get $second))))
        (local.set $rowSquares (i32x4.add (local.get $rowSquares) (i32x4.add
          (i32x4.dot_i16x8_s (local.get $first) (local.get $first))
          (i32x4.dot_i16x8_s (local.get $second) (local.get $second)))))
        (local.set $rowProducts (i32x4.add (local.get $rowProducts) (i32x4.add
          (i32x4.dot_i16x8_s (local.get $first) (v128.load (local.get $template)))
          (i32x4.dot_i16x8_s (local.get $second) (v128.load offset=32 (local.get $template))))))
        (local.set $template (i32.add (local.get $template) (i32.const 64)))
        (br_if $columns (i32.lt_u (local.tee $at (i32.add (local.get $at) (i32.const 16))) (local.get $end))))
      (local.set $sum (f64.add (local.get $sum) (call $total (i32x4.extadd_pairwise_i16x8_u (local.get $rowSum)))))
      (local.set $squares (f64.add (local.get $squares) (call $total (local.get $rowSquares))))
      (local.set $products (f64.add (local.get $products) (call $total (local.get $rowProducts))))
      (local.set $place (i32.add (local.get $place) (local.get $stride)))
      (br_if $rows (local.tee $height (i32.sub (local.get $height) (i32.const 1)))))
    (f64.store (local.get $out) (local.get $sum))
    (f64.store offset=8 (local.get $out) (local.get $squares))
    (f64.store offset=16 (local.get $out) (local.get $products)))
  (func $total (param $lanes v128) (result f64)
    (f64.convert_i32_u (i32.add
      (i32.add (i32x4.extract_lane 0 (local.get $lanes)) (i32x4.extract_lane 1 (local.get $lanes)))
      (i32.add (i32x4.extract_lane 2 (local.get $lanes)) (i32x4.extract_lane 3 (local.get $lanes)))))))
